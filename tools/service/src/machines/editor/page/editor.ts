export interface Answer {
  id: number;
  failure?: string;
  files?: string[];
  project?: string;
  text?: string;
}

const find = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)!;
const [title, list, heading] = [find("h1"), find("ul"), find("h2")];
const [status, save, field] = [find("small"), find<HTMLButtonElement>("button"), find<HTMLTextAreaElement>("textarea")];
const waiting = new Map<number, (answer: Answer) => void>();
let socket: WebSocket;
let lastId = 0;
let files: string[] = [];
/** What the machine has of the open file. */
let saved = "";
let openPath: string | null = null;
/** What the person has typed and not saved, by file. It outlives this page, which goes when another machine's comes. */
const drafts = new Map<string, string>(JSON.parse(localStorage.getItem("drafts") ?? "[]"));

connect();
addEventListener("popstate", () => void openFile());
field.addEventListener("input", tell);
save.addEventListener("click", () => void saveFile());
addEventListener("keydown", (event) => {
  if (event.key !== "s" || !(event.ctrlKey || event.metaKey)) return;
  event.preventDefault();
  void saveFile();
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
  // After a break, what the person has typed stays.
  if (openPath !== null) return tell();
  const lastPath = localStorage.getItem("lastPath");
  if (!location.search && lastPath && files.includes(lastPath)) history.replaceState(null, "", addressOf(lastPath));
  await openFile();
}

/** Its folders and then its files; a folder's own are listed once it opens. */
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
  const { failure, text = "" } = await ask({ path });
  openPath = path;
  localStorage.setItem("lastPath", path);
  heading.textContent = path;
  saved = text;
  field.value = drafts.get(path) ?? text;
  field.disabled = failure !== undefined;
  for (const link of list.querySelectorAll("a")) link.ariaCurrent = link.title === path ? "true" : null;
  tell();
  if (failure) status.textContent = failure;
}

async function saveFile(): Promise<void> {
  const text = field.value;
  const { failure } = await ask({ path: openPath, text });
  if (!failure) saved = text;
  tell();
  if (failure) status.textContent = failure;
}

function tell(): void {
  const isSaved = field.value === saved;
  if (isSaved) drafts.delete(openPath!);
  else drafts.set(openPath!, field.value);
  localStorage.setItem("drafts", JSON.stringify([...drafts]));
  save.disabled = isSaved || socket.readyState !== WebSocket.OPEN;
  status.textContent = isSaved ? "Saved" : "Not saved";
}

function ask(request: object): Promise<Answer> {
  return new Promise((resolve) => {
    waiting.set(++lastId, resolve);
    socket.send(JSON.stringify({ id: lastId, ...request }));
  });
}
