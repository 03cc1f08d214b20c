/// Tells a PIN dialog whose PIN it asks for.
#pragma once

class CP11Token;
class CUIPinManagerCore;

class CP11TokenUIConfigurator
{
public:
    explicit CP11TokenUIConfigurator(const CP11Token* token) : m_token(token) {}

    /// Throws CP11Exception when the manager refuses a value.
    void Configure(CUIPinManagerCore* manager) const;

private:
    const CP11Token* m_token;
};
