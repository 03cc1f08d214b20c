# Keys and secrets that differ from one deployment to the next. Each is hex text or the path of a file that holds the
# bytes. Those left empty take public test values, which fit the simulated cards of tests/card. They come in three
# groups: the keys of IAS cards, those of eiD cards, and the key that signs modules and PIN programs. A build gives all
# keys of a group or none, and with card keys of its own it refuses the test cards.

# talvo_deployment_key(variable constant bytes help test_value...): a setting, and the constant that the code reads from
# deployment_keys.h. Any number of bytes when that is 0.
function(talvo_deployment_key variable constant bytes help)
  set(${variable} "" CACHE STRING "${help}")
  set(value "${${variable}}")
  if(value STREQUAL "")
    string(CONCAT value ${ARGN})
    set(TALVO_TEST_KEYS ${TALVO_TEST_KEYS} ${variable} PARENT_SCOPE)
  else()
    set(TALVO_OWN_KEYS ${TALVO_OWN_KEYS} ${variable} PARENT_SCOPE)
    if(EXISTS "${value}")
      file(READ "${value}" value HEX)
    endif()
  endif()
  string(LENGTH "${value}" digits)
  math(EXPR odd "${digits} % 2")
  math(EXPR size "${digits} / 2")
  if(odd OR NOT value MATCHES "^[0-9A-Fa-f]+$" OR (bytes AND NOT size EQUAL bytes))
    message(FATAL_ERROR "${variable} is neither a file nor hex text of the right length")
  endif()
  set(${variable}_HEX "${value}" PARENT_SCOPE)
  string(REGEX REPLACE "(..)" "0x\\1, " value "${value}")
  string(APPEND TALVO_DEPLOYMENT_HEADER "\n// ${help}\ninline constexpr uint8_t ${constant}[] = {${value}};\n")
  set(TALVO_DEPLOYMENT_HEADER "${TALVO_DEPLOYMENT_HEADER}" PARENT_SCOPE)
endfunction()

# talvo_end_key_group(purpose): the keys since the last group belong together.
macro(talvo_end_key_group purpose)
  if(TALVO_OWN_KEYS AND TALVO_TEST_KEYS)
    list(JOIN TALVO_TEST_KEYS ", " missing)
    message(FATAL_ERROR "This build has keys of its own for ${purpose}, but everybody knows these, which were left out: "
      "${missing}")
  elseif(TALVO_OWN_KEYS)
    set(TALVO_HAS_OWN_KEYS TRUE)
  else()
    list(APPEND TALVO_TEST_KEY_PURPOSES "${purpose}")
  endif()
  unset(TALVO_OWN_KEYS)
  unset(TALVO_TEST_KEYS)
endmacro()

talvo_deployment_key(TALVO_CARD_ENCRYPTION_KEY kCardEncryptionKey 16
  "The static key that enciphers the mutual authentication with the card"
  101112131415161718191A1B1C1D1E1F)
talvo_deployment_key(TALVO_CARD_MAC_KEY kCardMacKey 16
  "The static key of the MACs in the mutual authentication with the card"
  202122232425262728292A2B2C2D2E2F)
talvo_deployment_key(TALVO_CARD_ROOT_KEY kCardRootKey 65
  "The public key on P-256, 04 X Y, that vouches for genuine cards and for their certificates"
  0472FE98DDB78F71493AF5D9917B78E5FB003317916B544DE1381DFA6D3FF57A7CBB13473C14D683766264CF97593F08162C184E29FA5615513D
  E3550662E1543B)
talvo_deployment_key(TALVO_TERMINAL_CERTIFICATE kTerminalCertificate 0
  "The card-verifiable certificate of the terminal"
  7F218201837F4E82013B5F290100420853494D524F4F54317F4982011D060A04007F000702020202038120FFFFFFFF0000000100000000000000
  0000000000FFFFFFFFFFFFFFFFFFFFFFFF8220FFFFFFFF00000001000000000000000000000000FFFFFFFFFFFFFFFFFFFFFFFC83205AC635D8AA
  3A93E7B3EBBD55769886BC651D06B0CC53B0F63BCE3C3E27D2604B8441046B17D1F2E12C4247F8BCE6E563A440F277037D812DEB33A0F4A13945
  D898C2964FE342E2FE1A7F9B8EE7EB4A7C0F9E162BCE33576B315ECECBB6406837BF51F58520FFFFFFFF00000000FFFFFFFFFFFFFFFFBCE6FAAD
  A7179E84F3B9CAC2FC632551864104A1DF5B260B8FDAB015C095C5FFF5FAF088A3FDFC3FDD31A298631318CF470659E8EAF235141A100D626188
  3AD984DC20C3FDF193FEF246985A6A1091ABD7E0DD8701015F200853494D5445524D315F37404EAFF79FDEDFB4397BF9838E90A39A03A2A57406
  C798DE849EA2FC494CF92ACD97CCC523F7B54B7805C2E407A3172B96BA5DA3C7814460F6F1FAA74FCECCAF97)
talvo_deployment_key(TALVO_TERMINAL_KEY kTerminalKey 0
  "The private key to that certificate: ECPrivateKey in DER with explicit domain parameters"
  3082016802010104204E686AF7BDCC5AE005A247624FD8C7283257C2514F6B3AD2FF5D4CB6D95196E6A081FA3081F7020101302C06072A8648CE
  3D0101022100FFFFFFFF00000001000000000000000000000000FFFFFFFFFFFFFFFFFFFFFFFF305B0420FFFFFFFF000000010000000000000000
  00000000FFFFFFFFFFFFFFFFFFFFFFFC04205AC635D8AA3A93E7B3EBBD55769886BC651D06B0CC53B0F63BCE3C3E27D2604B031500C49D360886
  E704936A6678E1139D26B7819F7E900441046B17D1F2E12C4247F8BCE6E563A440F277037D812DEB33A0F4A13945D898C2964FE342E2FE1A7F9B
  8EE7EB4A7C0F9E162BCE33576B315ECECBB6406837BF51F5022100FFFFFFFF00000000FFFFFFFFFFFFFFFFBCE6FAADA7179E84F3B9CAC2FC6325
  51020101A14403420004A1DF5B260B8FDAB015C095C5FFF5FAF088A3FDFC3FDD31A298631318CF470659E8EAF235141A100D6261883AD984DC20
  C3FDF193FEF246985A6A1091ABD7E0DD)
if(NOT TALVO_TERMINAL_CERTIFICATE_HEX MATCHES "^7[Ff]21" OR NOT TALVO_TERMINAL_KEY_HEX MATCHES "^30(81|82..)?..020101")
  message(FATAL_ERROR "TALVO_TERMINAL_CERTIFICATE must be a card-verifiable certificate, and TALVO_TERMINAL_KEY an "
    "ECPrivateKey, both in DER, not in PEM or PKCS#8")
endif()
talvo_deployment_key(TALVO_DEFAULT_PIN_TEXT kDefaultPinText 15
  "What follows the digit in the PINs that cards with rules for PINs are delivered with"
  53494D434152442D44454641554C54)
talvo_end_key_group("IAS cards")

talvo_deployment_key(TALVO_EID_KEY_MATERIAL kEidKeyMaterial 35
  "The material of the static key of secure messaging with eiD cards; bytes 0-3, 8-11, 16-19 and 24-27 make the key"
  40414243A0A1A2A344454647A4A5A6A748494A4BA8A9AAAB4C4D4E4FACADAEAFB0B1B2)
talvo_deployment_key(TALVO_EID_KEY_MASK kEidKeyMask 16
  "The bytes that are combined by XOR with those of the key material"
  00000000000000000000000000000000)
talvo_deployment_key(TALVO_EID_ISSUER_MODULUS kEidIssuerModulus 128
  "The modulus of the RSA key, with exponent 65537, that vouches for the device object of genuine eiD cards"
  C3D65104B2E86690AFB22BFA5C4337F97175614CF65D9520DB78ED6844E87DF727E094AB5AD83035DA91CD7D8A74263D25BFC945F3134841C93F
  1C64EF49FB902BF01CCB4A9A13959CC493ECF77B796C4D3919D7A9FA43223379EA28FA7CE98CFEE9CEE76A1E68023724D9DDF36FDBFD1B025635
  2BB7728F1C248CD12BF1FBD3)
talvo_end_key_group("eiD cards (the older module)")

# The proxy opens only signed card modules, and a card module starts only a signed PIN program. Give the private key, and
# installing signs them; or give only the public key, and installing prints the commands that are left to do.
set(TALVO_SIGNING_KEY "" CACHE FILEPATH "The private key that signs card modules and PIN programs: RSA-2048 in PEM")
find_program(TALVO_OPENSSL openssl REQUIRED)
set(module_key_file ${PROJECT_BINARY_DIR}/generated/module_key.der)
file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/generated)
set(TALVO_PRIVATE_KEY "${TALVO_SIGNING_KEY}")
if(TALVO_SIGNING_KEY)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${TALVO_PRIVATE_KEY})
  execute_process(COMMAND ${TALVO_OPENSSL} rsa -in ${TALVO_PRIVATE_KEY} -pubout -outform DER -out ${module_key_file}
    RESULT_VARIABLE failed ERROR_QUIET)
  if(NOT failed)
    file(READ ${module_key_file} public_half HEX)
  endif()
  string(LENGTH "${public_half}" digits)
  if(NOT digits EQUAL 588)
    message(FATAL_ERROR "TALVO_SIGNING_KEY is not the file of a private RSA key of 2048 bits")
  elseif(NOT TALVO_MODULE_KEY)
    set(TALVO_MODULE_KEY ${public_half})
  endif()
elseif(NOT TALVO_MODULE_KEY)
  if(TALVO_HAS_OWN_KEYS)
    message(FATAL_ERROR "This build has card keys of its own, but everybody could sign its PIN programs: "
      "give TALVO_SIGNING_KEY or TALVO_MODULE_KEY too")
  endif()
  set(TALVO_PRIVATE_KEY ${PROJECT_SOURCE_DIR}/tests/support/signing_key.pem)
endif()
talvo_deployment_key(TALVO_MODULE_KEY kModuleKey 294
  "The public key that vouches for card modules and PIN programs: RSA-2048, SubjectPublicKeyInfo in DER"
  30820122300D06092A864886F70D01010105000382010F003082010A0282010100B5F27A3B55525668B7494903F354BDB4896F63798B62B552C5
  F4914E8566EFA9203C6980468CA31C45DEDD27D62352752130C9148048419D3810A1F8038D9782A9D4979536B49BB0038EA3DA2865D43EF09B64
  A3008AF6CFFB7E6D5B8C07A23D8D18D2BF5CFD6AC29E5EAC865F7346959E3349E00526051362A0E9315910A6A8864DFFE926DCA76E0098E6A64A
  8B6C59CA7F7FC3F17A6B7F05AC3594BE3D68FC766C7451F1EBB6E3EE2F3D774D0EFFE398F55674E7F63EE123215B025385FB2861E12F94C0F92F
  D6B71665B67EB818F897F06536290358FC684E77C3E9E0023034909F8A92C8C2DB48916EFBA601100C2CAF18E2CC574A7B7559E1987D193C6902
  03010001)
talvo_end_key_group("signing modules and PIN programs")
string(TOLOWER ${TALVO_MODULE_KEY_HEX} built_in)
if(TALVO_SIGNING_KEY AND NOT built_in STREQUAL public_half)
  message(FATAL_ERROR "TALVO_SIGNING_KEY does not belong to TALVO_MODULE_KEY; one of the two is enough")
endif()
# scripts/sign-module.sh checks each signature with this file. CMake can't write arbitrary bytes itself.
string(REGEX REPLACE "(..)" "\\\\x\\1" escaped ${built_in})
execute_process(COMMAND printf ${escaped} OUTPUT_FILE ${module_key_file} COMMAND_ERROR_IS_FATAL ANY)

if(TALVO_TEST_KEY_PURPOSES)
  list(JOIN TALVO_TEST_KEY_PURPOSES ", " purposes)
  set(TALVO_TEST_KEYS_LINE "Public test keys, which everybody knows, are built in for: ${purposes}.")
  message(STATUS ${TALVO_TEST_KEYS_LINE})
endif()

file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/generated/deployment_keys.h @ONLY CONTENT
"/// Keys of this deployment, made from cmake/deployment_keys.cmake.
#pragma once

#include <cstdint>

namespace deployment {
${TALVO_DEPLOYMENT_HEADER}
} // namespace deployment
")
include_directories(${PROJECT_BINARY_DIR}/generated)
