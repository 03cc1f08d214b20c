// Signs or decrypts a file with a key on the card: java CardKey.java PROVIDER-FILE PIN ALIAS [ALGORITHM IN OUT]...

import java.nio.file.Files;
import java.nio.file.Path;
import java.security.KeyStore;
import java.security.PrivateKey;
import java.security.Provider;
import java.security.Security;
import java.security.Signature;
import java.security.spec.MGF1ParameterSpec;
import java.security.spec.PSSParameterSpec;
import javax.crypto.Cipher;

public class CardKey {
    public static void main(String[] arguments) throws Exception {
        Provider provider = Security.getProvider("SunPKCS11").configure(arguments[0]);
        KeyStore store = KeyStore.getInstance("PKCS11", provider);
        store.load(null, arguments[1].toCharArray());
        PrivateKey key = (PrivateKey) store.getKey(arguments[2], null);

        for (int i = 3; i < arguments.length; i += 3) {
            String algorithm = arguments[i];
            byte[] input = Files.readAllBytes(Path.of(arguments[i + 1]));
            Files.write(Path.of(arguments[i + 2]), algorithm.contains("/") ? decrypt(provider, algorithm, key, input)
                                                                           : sign(provider, algorithm, key, input));
        }
    }

    static byte[] sign(Provider provider, String algorithm, PrivateKey key, byte[] input) throws Exception {
        Signature signature = Signature.getInstance(algorithm, provider);
        if (algorithm.equals("RSASSA-PSS"))
            signature.setParameter(new PSSParameterSpec("SHA-256", "MGF1", MGF1ParameterSpec.SHA256, 32, 1));
        signature.initSign(key);
        signature.update(input);
        return signature.sign();
    }

    static byte[] decrypt(Provider provider, String algorithm, PrivateKey key, byte[] input) throws Exception {
        Cipher cipher = Cipher.getInstance(algorithm, provider);
        cipher.init(Cipher.DECRYPT_MODE, key);
        return cipher.doFinal(input);
    }
}
