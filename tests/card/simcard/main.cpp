/// A smart card to play with: puts a simulated card into a virtual reader.
#include "common/random_source.h"
#include "tests/card/eid/eid_card.h"
#include "tests/card/ias_card.h"
#include "tests/card/simcard/orders.h"

#include <getopt.h>

#include <iostream>
#include <stdexcept>

namespace {

constexpr char kHelp[] = R"(Usage: simcard ias|eid [OPTION]...
Puts a simulated IAS card or eiD card into a virtual reader of the PC/SC service, until the end of input.

  --port PORT                 the virtual reader listens on this TCP port of the machine; 35963, that of vpcd, by default
  --socket PATH               it listens on this Unix socket
  --state FILE                keep the card in this file; without one it is forgotten at the end
  --set FIELD=VALUE           make the new card different (see below); may be repeated
  --help                      this text

Try it, in the folder of this program:
  apt install pcscd vsmartcard-vpcd
  pcscd                       # the PC/SC service, when it isn't running; in a container with Debian 13
                              # it needs --disable-polkit
  ./simcard ias --state demo.card
The card now lies in the reader 'Virtual PCD 00 00'. It is empty; its user PIN is 1234, its administrator PIN 12345678.
Everybody knows its keys: use it for tests only. For readers of your own, with keypads if you like: ./simreader --help

Orders, one a line on standard input, each answered by 'ok' or 'error' and the reason:
)";

constexpr char kHelpIasFields[] = "\nFields of a new IAS card; numbers are hexadecimal:\n";
constexpr char kHelpEidFields[] = "\nFields of a new eiD card:\n";

struct Options
{
    std::string kind;
    std::string reader = "35963";
    std::string state;
    std::vector<std::string> settings;
};

[[noreturn]] void fail(int code, const std::string& message)
{
    std::cerr << "simcard: " << message << std::endl;
    std::exit(code);
}

constexpr int kBadUsage = 2;

Options parseOptions(int argc, char** argv)
{
    const option names[] = {{"port", required_argument, nullptr, 'r'},  {"socket", required_argument, nullptr, 'r'},
                            {"state", required_argument, nullptr, 's'}, {"set", required_argument, nullptr, 'f'},
                            {"help", no_argument, nullptr, 'h'},        {}};
    Options options;
    for (int letter; (letter = getopt_long(argc, argv, "", names, nullptr)) != -1;) {
        switch (letter) {
        case 'r':
            options.reader = optarg;
            break;
        case 's':
            options.state = optarg;
            break;
        case 'f':
            options.settings.push_back(optarg);
            break;
        case 'h':
            std::cout << kHelp << kOrders << kHelpIasFields << describeProfileFields() << kHelpEidFields
                      << describeEidProfileFields();
            std::exit(0);
        default:
            fail(kBadUsage, "try 'simcard --help'");
        }
    }
    if (optind == argc - 1)
        options.kind = argv[optind];
    if (options.kind != "ias" && options.kind != "eid")
        fail(kBadUsage, "which card? 'simcard ias', 'simcard eid', or 'simcard --help'");
    return options;
}

template <typename Profile>
Profile makeProfile(const std::vector<std::string>& settings)
{
    Profile profile;
    for (const std::string& setting : settings) {
        const size_t equals = std::min(setting.find('='), setting.size());
        if (!setProfileField(profile, setting.substr(0, equals), setting.substr(std::min(equals + 1, setting.size()))))
            fail(kBadUsage, "no such field, or a bad value: --set " + setting);
    }
    profile.seed.resize(32);
    if (!FillRandom(profile.seed.data(), profile.seed.size()))
        fail(1, "the system gives no random numbers");
    return profile;
}

std::unique_ptr<SimulatedCard> makeCard(const Options& options, const std::string& saved)
{
    try {
        if (options.kind == "eid")
            return std::make_unique<EidCard>(makeProfile<EidProfile>(options.settings), saved);
        return std::make_unique<IasCard>(makeProfile<IasProfile>(options.settings), saved);
    } catch (const std::invalid_argument& error) {
        fail(1, options.state + ": " + error.what());
    }
}

void followOrders(Orders& orders)
{
    bool goesOn = true;
    for (std::string line; goesOn && std::getline(std::cin, line);) {
        try {
            goesOn = orders.follow(line);
            std::cout << "ok" << std::endl;
        } catch (const std::runtime_error& error) {
            std::cout << "error " << error.what() << std::endl;
        }
    }
}

} // namespace

int main(int argc, char** argv)
try {
    const Options options = parseOptions(argc, argv);
    StateFile state(options.state);
    const std::string saved = state.read();
    if (!saved.empty() && !options.settings.empty())
        fail(kBadUsage, options.state + " holds a card already; --set is for a new one");
    const std::unique_ptr<SimulatedCard> card = makeCard(options, saved);
    state.write(*card);

    Orders orders(*card, state, options.reader);
    try {
        orders.insert();
    } catch (const std::runtime_error& error) {
        std::cerr << "simcard: " << error.what() << std::endl;
    }
    std::cout << "A card for tests: everybody knows its keys. Type 'help' for orders." << std::endl;
    followOrders(orders);
    return 0;
} catch (const std::exception& error) {
    fail(1, error.what());
}
