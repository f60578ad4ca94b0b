#!/usr/bin/python3
"""Runs a Kerberos KDC for tests.

    KerberosServer.py USER SERVICE/HOST...

The KDC has principals for the user and the services, and listens on a free port of 127.0.0.1. The script prints
environment variables as NAME=VALUE lines, followed by an empty line. They name the configuration file, the services'
keytab and replay cache, and a credential cache with a forwardable ticket of the user. The script exits when its
standard input is closed.

The KDC is Debian's krb5kdc, which "./install-packages --tests" unpacks.
"""
import os
import socket
import subprocess
import sys
import tempfile
from pathlib import Path

PACKAGES = Path(__file__).resolve().parents[1] / "build/kerberos"
REALM = "TEST.EXAMPLE"
# The settings in libdefaults keep Kerberos from using the machine's name servers and search domains.
CONFIGURATION = """
[libdefaults]
  default_realm = {realm}
  dns_canonicalize_hostname = false
  dns_lookup_kdc = false
  qualify_shortname = ""
  rdns = false
  forwardable = true
[realms]
  {realm} = {{
    kdc = 127.0.0.1:{port}
    database_name = {folder}/principals
    key_stash_file = {folder}/stash
    acl_file = {folder}/acl
  }}
[dbmodules]
  db_module_dir = {plugins}
[kdcdefaults]
  kdc_listen = 127.0.0.1:{port}
  kdc_tcp_listen = 127.0.0.1:{port}
[logging]
  kdc = STDERR
"""


def configure(folder):
    """Writes krb5.conf with a port that is currently free."""
    with socket.socket() as any_port:
        any_port.bind(("127.0.0.1", 0))
        port = any_port.getsockname()[1]
    plugins = next(PACKAGES.glob("usr/lib/*/krb5/plugins/kdb"))
    (folder / "krb5.conf").write_text(CONFIGURATION.format(realm=REALM, port=port, folder=folder, plugins=plugins))


def start(folder):
    """Starts the KDC and returns its process once it is ready. Retries with another port if a different process takes
    the port first."""
    for _ in range(10):
        server = subprocess.Popen([PACKAGES / "usr/sbin/krb5kdc", "-n"], stderr=subprocess.PIPE, text=True)
        log = []
        for line in server.stderr:
            log.append(line)
            if "commencing operation" in line:
                return server
        server.wait()
        configure(folder)
    sys.exit("The Kerberos server didn't start: " + "".join(log))


def main():
    user, services = sys.argv[1], sys.argv[2:]
    if not PACKAGES.exists():
        sys.exit("The Kerberos server is missing; run ./install-packages --tests.")
    programs = PACKAGES / "usr/sbin"
    with tempfile.TemporaryDirectory() as name:
        folder = Path(name)
        environment = {"KRB5_CONFIG": f"{folder}/krb5.conf", "KRB5_KTNAME": f"{folder}/services.keytab",
                       "KRB5CCNAME": f"FILE:{folder}/tickets",
                       # Another user could create the default file of the services first, so that they fail.
                       "KRB5RCACHENAME": f"file2:{folder}/replays"}
        # In other languages, the KDC translates the message for which start() waits.
        os.environ.update(environment, LC_ALL="C", KRB5_KDC_PROFILE=f"{folder}/krb5.conf",
                          LD_LIBRARY_PATH=str(next(PACKAGES.glob("usr/lib/*/libverto.so.1")).parent))
        configure(folder)
        commands = [f"addprinc -clearpolicy -randkey {user}", f"ktadd -k {folder}/user.keytab {user}"]
        for service in services:
            commands += [f"addprinc -clearpolicy -randkey {service}", f"ktadd -k {folder}/services.keytab {service}"]
        for command, text in (([programs / "kdb5_util", "create", "-s", "-P", "secret"], ""),
                              ([programs / "kadmin.local"], "\n".join(commands))):
            subprocess.run(command, check=True, input=text, text=True, stdout=subprocess.DEVNULL)
        server = start(folder)
        try:
            subprocess.run(["kinit", "-k", "-t", folder / "user.keytab", user], check=True)
            print(*(f"{name}={value}" for name, value in environment.items()), "", sep="\n", flush=True)
            sys.stdin.read()
        finally:
            server.kill()
            server.wait()


if __name__ == "__main__":
    main()
