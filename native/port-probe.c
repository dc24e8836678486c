/*
 * port-probe PORT: would localhost:PORT reach a server that already listens?
 *
 * Exits with 0 if the port is free, 1 if a server listens there, 2 if it can't tell, and 3 if this user may not listen
 * on the port. Prints the server's address, or to standard error the reason why it can't tell. It never listens itself.
 *
 * port-probe --relay PORT: joins the connection that is its standard input and output to 127.0.0.1:PORT.
 */
#include <arpa/inet.h>
#include <errno.h>
#include <netinet/in.h>
#include <pthread.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

enum { FREE = 0, IN_USE = 1, UNKNOWN = 2, DENIED = 3 };

static int find_listener(int port);
static int may_listen(int port);
static int relay(int port);

int main(int argc, char **argv) {
  int relays = argc == 3 && strcmp(argv[1], "--relay") == 0;
  char *end = "";
  long port = argc == 2 || relays ? strtol(argv[argc - 1], &end, 10) : 0;
  if (port < 1 || port > 65535 || *end) {
    fprintf(stderr, "usage: port-probe [--relay] PORT\n");
    return UNKNOWN;
  }
  if (relays) return relay((int)port);
  int answer = find_listener((int)port);
  return answer == FREE ? may_listen((int)port) : answer;
}

static int fail(const char *what) {
  fprintf(stderr, "%s: %s\n", what, strerror(errno));
  return UNKNOWN;
}

#ifdef __APPLE__

/* Reads the system's list: a connection would disturb the server, and `bind` misses servers at wildcard addresses. */
static int find_listener(int port) {
  FILE *list = popen("/usr/sbin/netstat -an -p tcp", "r");
  if (!list) return fail("netstat");
  int answer = FREE;
  char line[512], protocol[16], local[128], state[32];
  while (fgets(line, sizeof line, list)) {
    if (sscanf(line, "%15s %*s %*s %127s %*s %31s", protocol, local, state) != 3) continue;
    char *dot = strrchr(local, '.');
    if (answer != FREE || strcmp(state, "LISTEN") != 0 || !dot || atoi(dot + 1) != port) continue;
    *dot = '\0';
    const char *address = strcmp(local, "*") != 0 ? local : strcmp(protocol, "tcp4") == 0 ? "0.0.0.0" : "::";
    if (address != local || strcmp(local, "127.0.0.1") == 0 || strcmp(local, "::1") == 0) {
      puts(address);
      answer = IN_USE;
    }
  }
  if (pclose(list) != 0) {
    fprintf(stderr, "netstat failed\n");
    return UNKNOWN;
  }
  return answer;
}

/* Every port is allowed: even for those below 1024, launchd can listen on this user's behalf. */
static int may_listen(int port) {
  (void)port;
  return FREE;
}

#else

/* Searches one of the kernel's lists of sockets. Addresses in it are 32-bit words in this processor's byte order. */
static int search(const char *path, int family, int port) {
  FILE *list = fopen(path, "r");
  /* Without IPv6 there is no list of it. */
  if (!list) return family == AF_INET6 && errno == ENOENT ? FREE : fail(path);
  int answer = FREE;
  char line[512];
  while (answer == FREE && fgets(line, sizeof line, list)) {
    char hex[33], text[INET6_ADDRSTRLEN];
    unsigned local_port, state;
    if (sscanf(line, "%*d: %32[0-9A-F]:%x %*[0-9A-F]:%*x %x", hex, &local_port, &state) != 3) continue;
    if (state != 0x0A /* listening */ || (int)local_port != port) continue;
    uint32_t words[4] = {0};
    for (size_t i = 0; i < strlen(hex) / 8; i++) sscanf(hex + 8 * i, "%8x", &words[i]);
    inet_ntop(family, words, text, sizeof text);
    const char *reached[] = {"0.0.0.0", "127.0.0.1", "::", "::1", "::ffff:0.0.0.0", "::ffff:127.0.0.1"};
    for (size_t i = 0; i < sizeof reached / sizeof *reached; i++) {
      if (strcmp(text, reached[i]) != 0) continue;
      puts(text);
      answer = IN_USE;
    }
  }
  fclose(list);
  return answer;
}

static int find_listener(int port) {
  int answer = search("/proc/net/tcp", AF_INET, port);
  return answer == FREE ? search("/proc/net/tcp6", AF_INET6, port) : answer;
}

static int may_listen(int port) {
  int probe = socket(AF_INET, SOCK_STREAM, 0);
  if (probe < 0) return fail("socket");
  /* Lets `bind` ignore connections that ended a moment ago. */
  int on = 1;
  setsockopt(probe, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  struct sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons((uint16_t)port)};
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  int denied = bind(probe, (struct sockaddr *)&address, sizeof address) != 0 && errno == EACCES;
  close(probe);
  return denied ? DENIED : FREE;
}

#endif

/* Standard input is the client's connection, and standard error may be too: nothing here may write a message. */
static int sides[2] = {STDIN_FILENO, -1};

/* Resets both connections, so that neither side mistakes this for the regular end of the data. */
static void break_off(void) {
  struct linger at_once = {.l_onoff = 1, .l_linger = 0};
  for (int i = 0; i < 2; i++) setsockopt(sides[i], SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
  _exit(1);
}

/* Passes on what one side sends, and then the end of its data. */
static void *pass_on(void *side) {
  int from = *(int *)side, to = sides[from == sides[0]];
  char data[64 * 1024];
  ssize_t count;
  while ((count = read(from, data, sizeof data)) > 0) {
    for (ssize_t sent = 0, part; sent < count; sent += part) {
      if ((part = write(to, data + sent, (size_t)(count - sent))) < 0) break_off();
    }
  }
  if (count < 0) break_off();
  shutdown(to, SHUT_WR);
  return NULL;
}

static int relay(int port) {
  signal(SIGPIPE, SIG_IGN);
  struct sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons((uint16_t)port)};
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  sides[1] = socket(AF_INET, SOCK_STREAM, 0);
  pthread_t answers;
  if (connect(sides[1], (struct sockaddr *)&address, sizeof address) != 0 ||
      pthread_create(&answers, NULL, pass_on, &sides[1]) != 0) {
    break_off();
  }
  pass_on(&sides[0]);
  pthread_join(answers, NULL);
  return 0;
}
