/**
 * Stands in for launchctl and, in a process of its own, for launchd: it listens where a job says, and starts the job's
 * program for each connection.
 */
import { spawn } from "node:child_process";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";

const [folder, command, ...args] = process.argv.slice(2);
const pidFile = (label: string) => join(folder!, `${label}.pid`);

if (command === "bootstrap") {
  const { label } = readJob(args[1]!);
  const daemon = spawn(process.execPath, [import.meta.filename, folder!, "hold", args[1]!], {
    detached: true,
    stdio: ["ignore", "pipe", "ignore"],
  });
  writeFileSync(pidFile(label), String(daemon.pid));
  // Like the real launchctl, it doesn't report whether launchd got the port.
  daemon.stdout.once("data", () => process.exit(0));
} else if (command === "bootout") {
  const file = pidFile(args[0]!.split("/").at(-1)!);
  process.kill(Number(readFileSync(file, "utf8")), "SIGKILL");
  rmSync(file);
} else {
  const { hosts, port, program } = readJob(args[0]!);
  let pending = hosts.length;
  const settle = () => --pending === 0 && process.stdout.write("listening");
  for (const host of hosts) {
    createServer({ allowHalfOpen: true, pauseOnConnect: true }, (socket) => {
      spawn(program[0]!, program.slice(1), { stdio: [socket, socket, socket] }).on("spawn", () => socket.destroy());
    })
      .on("error", settle)
      .listen(port, host, settle);
  }
}

function readJob(file: string) {
  const text = readFileSync(file, "utf8");
  const read = (key: string) =>
    [...text.matchAll(new RegExp(`<key>${key}</key>\\s*<string>(.*?)</string>`, "g"))].map(([, value]) => value!);
  const program = /<array>(.*?)<\/array>/s.exec(text)![1]!;
  return {
    label: read("Label")[0]!,
    hosts: read("SockNodeName"),
    port: Number(read("SockServiceName")[0]),
    program: [...program.matchAll(/<string>(.*?)<\/string>/g)].map(([, value]) => value!),
  };
}
