import { describeFailure } from "./format.ts";

/** What the client answered, or why it refused. */
export interface ClientAnswer {
  text: string;
  failed: boolean;
}

/** The desktop client's objects on this page, as they are found at run time. */
export interface ClientObject {
  name: string;
  methods: ClientMethod[];
}

export interface ClientMethod {
  /** Path below the object, such as "editor.update". */
  name: string;
  isSubscription: boolean;
  call(...args: unknown[]): unknown;
}

type Callable = (...args: unknown[]) => unknown;

export function findClientObjects(): ClientObject[] {
  return Object.getOwnPropertyNames(window)
    .filter((name) => /^desktop[A-Z]/.test(name))
    .map((name) => ({ name, methods: findMethods((window as unknown as Record<string, unknown>)[name], "") }))
    .filter(({ methods }) => methods.length > 0);
}

/** One method by its full path, such as "desktopShell.openExternal". */
function clientMethod(path: string): Callable | undefined {
  let member: unknown = window;
  for (const name of path.split(".")) member = (member as Record<string, unknown> | undefined)?.[name];
  return typeof member === "function" ? (member as Callable) : undefined;
}

function findMethods(value: unknown, prefix: string): ClientMethod[] {
  if (typeof value !== "object" || value === null) return [];
  return Object.getOwnPropertyNames(value).flatMap((key) => {
    const member = (value as Record<string, unknown>)[key];
    const name = prefix + key;
    if (typeof member !== "function") return findMethods(member, `${name}.`);
    return [{ name, isSubscription: key.startsWith("subscribe"), call: (...args) => (member as Callable)(...args) }];
  });
}

/** Calls a method with what a person typed or chose, and puts the answer or the refusal into words. */
export async function callClientMethod(
  path: string,
  args: string | File[],
  listener: (...payload: unknown[]) => void,
): Promise<ClientAnswer> {
  try {
    const values: unknown[] = typeof args === "string" ? JSON.parse(`[${args}]`) : [args];
    if (path.endsWith(".subscribeProgress")) values.push(listener);
    else if (/\.subscribe\w*$/.test(path)) values.unshift(listener);
    const answer = await clientMethod(path)?.(...values);
    if (typeof answer === "function") return { text: "Listening. What arrives is listed under Events.", failed: false };
    return { text: answer === undefined ? "No value" : JSON.stringify(answer, null, 2), failed: false };
  } catch (error) {
    return { text: describeFailure(error), failed: true };
  }
}
