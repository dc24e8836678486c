/*
 * own-localhost: gives the programs of a practice machine a localhost of their own.
 *
 * Preloaded with MACHINE_ADDRESS=127.x.y.z, it lets them listen at that address in place of localhost and of all
 * interfaces, and sends their connections to localhost there. So two machines can use the same port. They can also
 * share it with a server on this computer's localhost, but not with one that listens on all interfaces.
 * Statically linked programs don't load it.
 */
#define _GNU_SOURCE
#include <arpa/inet.h>
#include <dlfcn.h>
#include <netinet/in.h>
#include <stdlib.h>
#include <sys/socket.h>

typedef int use_address(int, const struct sockaddr *, socklen_t);

/* For each port: 1 + the descriptor of this program's socket that listens there for one address family only; else 0. */
static int listeners[65536];

typedef struct {
  /* The address family, or 0 if the address is neither localhost nor all interfaces. */
  sa_family_t family;
  in_port_t port;
  int is_any;
} Local;

static Local read_local(const struct sockaddr *address, socklen_t size) {
  Local local = {0};
  int is_local = 0;
  if (address && address->sa_family == AF_INET && size >= sizeof(struct sockaddr_in)) {
    const struct sockaddr_in *ipv4 = (const void *)address;
    local.port = ipv4->sin_port;
    local.is_any = ipv4->sin_addr.s_addr == htonl(INADDR_ANY);
    is_local = ipv4->sin_addr.s_addr == htonl(INADDR_LOOPBACK);
  } else if (address && address->sa_family == AF_INET6 && size >= sizeof(struct sockaddr_in6)) {
    const struct sockaddr_in6 *ipv6 = (const void *)address;
    const struct in6_addr *host = &ipv6->sin6_addr;
    local.port = ipv6->sin6_port;
    local.is_any = IN6_IS_ADDR_UNSPECIFIED(host);
    is_local = IN6_IS_ADDR_LOOPBACK(host) ||
               (IN6_IS_ADDR_V4MAPPED(host) && host->s6_addr32[3] == htonl(INADDR_LOOPBACK));
  }
  if (is_local || local.is_any) local.family = address->sa_family;
  return local;
}

static int read_own(in_addr_t *own) {
  const char *text = getenv("MACHINE_ADDRESS");
  return text && inet_pton(AF_INET, text, own) == 1;
}

static int read_option(int socket, int level, int name) {
  int value = -1;
  socklen_t size = sizeof value;
  return getsockopt(socket, level, name, &value, &size) == 0 ? value : -1;
}

/* Calls `use` with an IPv4 address, in the form that the socket's family wants. */
static int use_host(use_address *use, int socket, sa_family_t family, in_addr_t host, in_port_t port) {
  if (family == AF_INET) {
    struct sockaddr_in address = {.sin_family = AF_INET, .sin_port = port, .sin_addr.s_addr = host};
    return use(socket, (struct sockaddr *)&address, sizeof address);
  }
  int off = 0;
  setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
  struct sockaddr_in6 address = {.sin6_family = AF_INET6, .sin6_port = port};
  address.sin6_addr.s6_addr32[2] = htonl(0xffff);
  address.sin6_addr.s6_addr32[3] = host;
  return use(socket, (struct sockaddr *)&address, sizeof address);
}

/* Whether another socket of this program already listens on the port, for the other family only. */
static int has_twin(in_port_t port, sa_family_t family) {
  struct sockaddr_storage address;
  socklen_t size = sizeof address;
  int twin = listeners[ntohs(port)] - 1;
  if (twin < 0 || getsockname(twin, (struct sockaddr *)&address, &size) != 0 || address.ss_family == family) return 0;
  /* Both families have the port at the same offset. The descriptor may belong to another socket by now. */
  return ((struct sockaddr_in *)&address)->sin_port == port;
}

int bind(int socket, const struct sockaddr *address, socklen_t size) {
  use_address *use = (use_address *)dlsym(RTLD_NEXT, "bind");
  in_addr_t own;
  Local local = read_local(address, size);
  /* Clients also bind to any address and any port, before they connect to the network. */
  int is_server = local.family && !(local.is_any && !local.port);
  if (!is_server || read_option(socket, SOL_SOCKET, SO_TYPE) != SOCK_STREAM || !read_own(&own)) {
    return use(socket, address, size);
  }
  int is_for_both = local.family == AF_INET6 && local.is_any && read_option(socket, IPPROTO_IPV6, IPV6_V6ONLY) == 0;
  if (!is_for_both && local.port && has_twin(local.port, local.family)) {
    /* The other socket gets all connections. This one listens at an address that nobody uses. */
    return use_host(use, socket, local.family, (own & htonl(0xffffff00)) | htonl(1), 0);
  }
  int result = use_host(use, socket, local.family, own, local.port);
  if (result == 0 && !is_for_both) listeners[ntohs(local.port)] = socket + 1;
  return result;
}

int connect(int socket, const struct sockaddr *address, socklen_t size) {
  use_address *use = (use_address *)dlsym(RTLD_NEXT, "connect");
  in_addr_t own;
  Local local = read_local(address, size);
  if (!local.family || read_option(socket, SOL_SOCKET, SO_TYPE) != SOCK_STREAM || !read_own(&own)) {
    return use(socket, address, size);
  }
  return use_host(use, socket, local.family, own, local.port);
}
