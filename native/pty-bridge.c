/*
 * pty-bridge --cols N --rows N -- PROGRAM [ARGUMENT]...: runs a program in a terminal of its own.
 *
 * Standard input is what a person types there, standard output what the terminal shows, and a line "resize COLS ROWS"
 * on descriptor 4 changes its size. The bridge ends with the program's exit code or signal. It ends the program when it
 * gets a signal itself, and when its own input ends.
 */
#define _GNU_SOURCE
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>
#ifdef __APPLE__
#include <util.h>
#else
#include <pty.h>
#endif

enum { CONTROL = 4, CANNOT_RUN = 127, GRACE_SECONDS = 2, LAST_OUTPUT_MS = 100, LOOK_MS = 500 };

/* Bytes on their way from one descriptor to another. `from` is -1 once no more will come. */
struct flow {
  int from, to;
  size_t begin, end;
  char bytes[65536];
};

static int wake[2];

static int start(char **command, const struct winsize *size, pid_t *program);
static int serve(pid_t program, int terminal);
static int end_like(int status);

int main(int argc, char **argv) {
  struct winsize size = {0};
  if (argc < 7 || strcmp(argv[1], "--cols") != 0 || sscanf(argv[2], "%hu", &size.ws_col) != 1 ||
      strcmp(argv[3], "--rows") != 0 || sscanf(argv[4], "%hu", &size.ws_row) != 1 || strcmp(argv[5], "--") != 0) {
    fprintf(stderr, "usage: pty-bridge --cols N --rows N -- PROGRAM [ARGUMENT]...\n");
    return CANNOT_RUN;
  }
  pid_t program;
  int terminal = start(argv + 6, &size, &program);
  if (terminal >= 0) return end_like(serve(program, terminal));
  perror("pty-bridge: no terminal");
  return CANNOT_RUN;
}

static void take_signal(int number) {
  int before = errno;
  char byte = (char)number;
  /* Ignores a full pipe: it wakes `poll`, too. */
  if (write(wake[1], &byte, 1) < 0) errno = before;
}

/* Keeps the program from inheriting the descriptor, and makes it non-blocking. */
static void own(int descriptor) {
  fcntl(descriptor, F_SETFD, FD_CLOEXEC);
  fcntl(descriptor, F_SETFL, fcntl(descriptor, F_GETFL) | O_NONBLOCK);
}

static int start(char **command, const struct winsize *size, pid_t *program) {
  int log = fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, CONTROL + 1);
  if (pipe(wake) != 0) return -1;
  int owned[] = {STDIN_FILENO, STDOUT_FILENO, CONTROL - 1, CONTROL, wake[0], wake[1]};
  for (size_t i = 0; i < sizeof owned / sizeof *owned; i++) own(owned[i]);
  int expected[] = {SIGALRM, SIGCHLD, SIGHUP, SIGINT, SIGTERM};
  for (size_t i = 0; i < sizeof expected / sizeof *expected; i++) signal(expected[i], take_signal);

  int terminal;
  *program = forkpty(&terminal, NULL, NULL, (struct winsize *)size);
  if (*program < 0) return -1;
  if (*program == 0) {
    execvp(command[0], command);
    dprintf(log, "pty-bridge: %s: %s\n", command[0], strerror(errno));
    _exit(CANNOT_RUN);
  }
  signal(SIGPIPE, SIG_IGN);
  own(terminal);
  return terminal;
}

static int is_over(ssize_t count) {
  return count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR);
}

/* Moves what it can without blocking. */
static void carry(struct flow *flow) {
  if (flow->begin == flow->end) {
    ssize_t count = read(flow->from, flow->bytes, sizeof flow->bytes);
    if (is_over(count)) flow->from = -1;
    if (count <= 0) return;
    flow->begin = 0;
    flow->end = (size_t)count;
  }
  ssize_t count = write(flow->to, flow->bytes + flow->begin, flow->end - flow->begin);
  if (count > 0) flow->begin += (size_t)count;
  if (!is_over(count)) return;
  flow->from = -1;
  flow->begin = flow->end;
}

static struct pollfd await(const struct flow *flow) {
  if (flow->begin < flow->end) return (struct pollfd){.fd = flow->to, .events = POLLOUT};
  return (struct pollfd){.fd = flow->from, .events = POLLIN};
}

/* Expects whole lines: the client writes each in one piece. */
static void resize(int *control, int terminal) {
  char lines[4096];
  ssize_t count = read(*control, lines, sizeof lines - 1);
  if (is_over(count)) *control = -1;
  if (count <= 0) return;
  lines[count] = '\0';
  for (char *line = strtok(lines, "\n"); line; line = strtok(NULL, "\n")) {
    struct winsize size = {0};
    if (sscanf(line, "resize %hu %hu", &size.ws_col, &size.ws_row) == 2) ioctl(terminal, TIOCSWINSZ, &size);
  }
}

/* Returns the program's exit status, once all of its output is written. */
static int serve(pid_t program, int terminal) {
  static struct flow typed = {.from = STDIN_FILENO}, shown = {.to = STDOUT_FILENO};
  typed.to = shown.from = terminal;
  int control = CONTROL, status = 0, is_running = 1, is_asked = 0;

  while (is_running || shown.from >= 0 || shown.begin < shown.end) {
    /* Notices that the client is gone even if the program reads nothing: `poll` reports hang-ups without `events`. */
    int is_held_up = typed.begin < typed.end && !is_asked;
    struct pollfd watched[] = {{.fd = wake[0], .events = POLLIN}, {.fd = control, .events = POLLIN}, await(&typed), await(&shown),
                               {.fd = is_held_up ? STDIN_FILENO : -1}};
    /* Waits only briefly for the last output: processes that the program has left behind may keep its terminal open. */
    int is_last = !is_running && shown.begin == shown.end;
    int patience = is_last ? LAST_OUTPUT_MS : -1;
#ifdef __APPLE__
    /* macOS doesn't report a hang-up without `events`. Once the client is gone, process 1 is the parent. */
    if (is_held_up && !is_last) patience = LOOK_MS;
    if (is_held_up && getppid() == 1) typed.from = -1;
#endif
    if (poll(watched, 5, patience) == 0 && is_last) break;
    if (watched[1].revents) resize(&control, terminal);
    if (watched[2].revents) carry(&typed);
    if (watched[3].revents) carry(&shown);
    if (watched[4].revents) typed.from = -1;

    int must_end = typed.from < 0;
    char number;
    while (watched[0].revents && read(wake[0], &number, 1) == 1) {
      if (number == SIGALRM) kill(-program, SIGKILL);
      else if (number != SIGCHLD) must_end = 1;
    }
    if (is_running && waitpid(program, &status, WNOHANG) == program) is_running = 0;
    if (!is_running || !must_end || is_asked) continue;
    is_asked = 1;
    kill(-program, SIGTERM);
    alarm(GRACE_SECONDS);
  }
  return status;
}

static int end_like(int status) {
  if (!WIFSIGNALED(status)) return WEXITSTATUS(status);
  /* Prevents a core dump of the bridge. The program has already written its own, if it was to. */
  setrlimit(RLIMIT_CORE, &(struct rlimit){0});
  signal(WTERMSIG(status), SIG_DFL);
  raise(WTERMSIG(status));
  return CANNOT_RUN;
}
