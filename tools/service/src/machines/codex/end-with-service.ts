import { signalAgentPrograms } from "./end-agent-programs.ts";

// Loaded into a machine's CLI. If the service is killed, nothing else ends what agents have started there.
const service = process.ppid;
setInterval(() => {
  if (process.ppid !== service) signalAgentPrograms(process.env.CODEX_HOME!, "SIGKILL");
}, 500).unref();
