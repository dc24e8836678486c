const LEVELS = { debug: 10, info: 20, warn: 30, error: 40, silent: 50 };

type Level = Exclude<keyof typeof LEVELS, "silent">;
type Log = (message: string, fields?: Record<string, unknown>) => void;
export type Logger = Record<Level, Log>;

/** Writes one JSON line for each event to the error output, and only when "FORGEBAY_LOG_LEVEL" asks for it. */
export function createLogger(component: string): Logger {
  const wanted = process.env.FORGEBAY_LOG_LEVEL?.toLowerCase() ?? "";
  const minimum = Object.hasOwn(LEVELS, wanted) ? LEVELS[wanted as keyof typeof LEVELS] : LEVELS.silent;
  const at =
    (level: Level): Log =>
    (message, fields) => {
      if (LEVELS[level] < minimum) return;
      console.error(JSON.stringify({ level, message, component, time: new Date().toISOString(), ...fields }));
    };
  return { debug: at("debug"), info: at("info"), warn: at("warn"), error: at("error") };
}
