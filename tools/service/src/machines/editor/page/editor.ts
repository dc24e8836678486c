export interface Answer {
  id: number;
  failure?: string;
  files?: string[];
  project?: string;
  text?: string;
  version?: string;
}

const find = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)!;
const [title, list, heading] = [find("h1"), find("ul"), find("h2")];
const [status, save, field] = [find("small"), find<HTMLButtonElement>("button"), find<HTMLTextAreaElement>("textarea")];
const waiting = new Map<number, (answer: Answer) => void>();
let socket: WebSocket;
let lastId = 0;
let files: string[] = [];
/** The open file's text on the machine, as this page last read or saved it. */
let saved = "";
let savedVersion = "";
/** The version that saving may replace: the last one that the person has seen or was warned about. */
let knownVersion = "";
/** Why the open file can't be shown or saved. */
let problem: string | undefined;
let refusedAt = 0;
let openPath: string | null = null;
/** Unsaved text, by path. It is stored because opening another machine's editor closes this page. */
const drafts = new Map<string, { text: string; version: string }>(JSON.parse(localStorage.getItem("unsaved") ?? "[]"));

connect();
setInterval(follow, 1_000);
addEventListener("popstate", () => void openFile());
field.addEventListener("input", tell);
save.addEventListener("click", () => void saveFile());
addEventListener("keydown", (event) => {
  const command = event.ctrlKey || event.metaKey ? event.key.toLowerCase() : "";
  // Ctrl+W would close the client's window.
  if (!["f", "s", "w"].includes(command)) return;
  event.preventDefault();
  if (command === "s" && !event.repeat) void saveFile();
  if (command !== "f") return;
  // Leaves the text field: people would type their search term into the file.
  field.blur();
  status.textContent = "There is no search here.";
});

function connect(): void {
  socket = new WebSocket(`ws://${location.host}/files`);
  socket.onopen = start;
  socket.onmessage = ({ data }) => {
    const answer: Answer = JSON.parse(data);
    waiting.get(answer.id)?.(answer);
    waiting.delete(answer.id);
  };
  socket.onclose = () => {
    waiting.clear();
    save.disabled = true;
    status.textContent = "The machine doesn’t answer. Trying again…";
    setTimeout(connect, 1_000);
  };
}

async function start(): Promise<void> {
  const { files: found = [], project = "" } = await ask({});
  files = found;
  document.title = title.textContent = project;
  list.replaceChildren(...listFolder(""));
  // After a reconnect, the open file keeps what the person has typed.
  if (openPath !== null) return tell();
  const lastPath = localStorage.getItem("lastPath");
  if (!location.search && lastPath && files.includes(lastPath)) history.replaceState(null, "", addressOf(lastPath));
  await openFile();
}

/** The entries of a folder: its subfolders, then its files. A subfolder's entries are listed once it opens. */
function listFolder(folder: string): HTMLElement[] {
  const inside = files.filter((path) => path.startsWith(folder)).map((path) => path.slice(folder.length));
  const folders = new Set(inside.filter((path) => path.includes("/")).map((path) => path.slice(0, path.indexOf("/"))));
  return [
    ...[...folders].map((name) => folderEntry(name, `${folder}${name}/`)),
    ...inside.filter((path) => !path.includes("/")).map((name) => fileEntry(name, folder + name)),
  ];
}

function folderEntry(name: string, folder: string): HTMLElement {
  const [item, details, summary, inner] = ["li", "details", "summary", "ul"].map((tag) => document.createElement(tag));
  summary!.append(name);
  summary!.addEventListener("click", (event) => event.detail === 2 && event.preventDefault());
  details!.append(summary!, inner!);
  details!.addEventListener("toggle", () => inner!.replaceChildren(...listFolder(folder)), { once: true });
  item!.append(details!);
  return item!;
}

function fileEntry(name: string, path: string): HTMLElement {
  const link = Object.assign(document.createElement("a"), { href: addressOf(path), title: path });
  link.append(name);
  link.addEventListener("click", (event) => {
    event.preventDefault();
    history.pushState(null, "", link.href);
    void openFile();
  });
  const item = document.createElement("li");
  item.append(link);
  return item;
}

function addressOf(path: string): string {
  return `?file=${encodeURIComponent(path)}`;
}

async function openFile(): Promise<void> {
  const path = new URL(location.href).searchParams.get("file") ?? files.find((name) => /^readme\b/i.test(name));
  if (path === undefined) {
    heading.textContent = "Choose a file";
    status.textContent = "";
    field.disabled = true;
    return;
  }
  const { failure, text = "", version = "" } = await ask({ path });
  openPath = path;
  localStorage.setItem("lastPath", path);
  heading.textContent = path;
  [saved, savedVersion] = [text, version];
  const draft = drafts.get(path) ?? { text, version };
  field.value = draft.text;
  knownVersion = draft.version;
  field.disabled = failure !== undefined;
  problem = failure;
  for (const link of list.querySelectorAll("a")) link.ariaCurrent = link.title === path ? "true" : null;
  tell();
}

/** Shows what agents have written in the open file, unless the person has unsaved changes there. */
async function follow(): Promise<void> {
  const path = openPath;
  const isUntouched = () => path === openPath && field.value === saved;
  if (field.disabled || !isUntouched() || waiting.size > 0 || socket.readyState !== WebSocket.OPEN) return;
  const { text, version = "" } = await ask({ path, version: savedVersion });
  if (text === undefined || !isUntouched()) return;
  const { selectionStart, selectionEnd } = field;
  let start = 0;
  while (start < text.length && text[start] === saved[start]) start++;
  // Keeps the cursor at the same words, also if the text has changed both above and below them.
  const move = (place: number) => {
    if (place <= start) return place;
    const from = Math.max(0, place - 20);
    const found = text.endsWith(saved.slice(from)) ? -1 : text.indexOf(saved.slice(from, place + 20));
    return found < 0 ? Math.max(start, place + text.length - saved.length) : found + place - from;
  };
  field.value = text;
  field.setSelectionRange(move(selectionStart), move(selectionEnd));
  [saved, savedVersion] = [text, version];
  tell();
}

async function saveFile(): Promise<void> {
  // Ignores a habitual second Ctrl+S right after a warning that the file has changed: it would overwrite the change.
  if (save.disabled || Date.now() - refusedAt < 1_000) return;
  const [path, text] = [openPath, field.value];
  const { failure, version = knownVersion } = await ask({ path, text, version: knownVersion });
  // The person has opened another file meanwhile.
  if (path !== openPath) return;
  knownVersion = version;
  problem = failure;
  if (failure) refusedAt = Date.now();
  else [saved, savedVersion] = [text, version];
  tell();
}

function tell(): void {
  const isSaved = field.value === saved;
  if (isSaved) knownVersion = savedVersion;
  if (isSaved && !field.disabled) problem = undefined;
  if (isSaved) drafts.delete(openPath!);
  else drafts.set(openPath!, { text: field.value, version: knownVersion });
  try {
    localStorage.setItem("unsaved", JSON.stringify([...drafts]));
  } catch {
    // `localStorage` has no room for several MB. The file can still be saved on the machine.
  }
  save.disabled = isSaved || socket.readyState !== WebSocket.OPEN;
  status.textContent = problem ?? (isSaved ? "Saved" : "Not saved");
}

function ask(request: object): Promise<Answer> {
  return new Promise((resolve) => {
    waiting.set(++lastId, resolve);
    socket.send(JSON.stringify({ id: lastId, ...request }));
  });
}
