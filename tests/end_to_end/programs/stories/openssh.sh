# OpenSSH: the card's keys are listed without a PIN, and log in directly and through the agent.
# shellcheck shell=bash disable=SC2154

needs_mounts
kinds=("${key_kinds[@]}")
[[ " ${kinds[*]} " != *" p256 "* ]] || kinds+=(p384)
prepare_ssh_server

step "ssh-keygen lists the keys, and asks for no PIN"
for kind in "${kinds[@]}"; do
  make_key "$kind" "$kind"
  ssh-keygen -i -m PKCS8 -f "$kind.pub" >"$kind.ssh"
done
SSH_ASKPASS=false ssh-keygen -D "$module" >listed.txt
for kind in "${kinds[@]}"; do
  grep -F -f "$kind.ssh" listed.txt
done

for kind in "${kinds[@]}"; do
  step "ssh logs in ($kind)"
  cp "$kind.ssh" authorized_keys
  says "^welcome" ssh -F ssh.conf -I "$module" server echo welcome
done

step "The agent takes the PIN once, and logs in with each key"
export SSH_AUTH_SOCK=$work/agent
cp "$(command -v ssh-agent)" . # the installed one is setgid, and so would ignore the library of a sanitizer
start ./ssh-agent -D -a "$SSH_AUTH_SOCK" >/dev/null
wait_until test -S "$SSH_AUTH_SOCK"
refuses "Permission denied" ssh -F ssh.conf server true
ssh-add -s "$module"
for kind in "${kinds[@]}"; do
  cp "$kind.ssh" authorized_keys
  SSH_ASKPASS=false says "^welcome" ssh -F ssh.conf server echo welcome
done

step "It still does after another program's login"
card_tool --login --list-all "$token_uri" >/dev/null
SSH_ASKPASS=false says "^welcome" ssh -F ssh.conf server echo welcome
ssh-add -e "$module"
