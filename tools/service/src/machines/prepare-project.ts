import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Machine } from "../model/model.ts";

/** Returns the folder of a machine's project on its disk. If it's missing, creates it with a few files to work on. */
export async function prepareProject(disk: string, { project: { name } }: Machine): Promise<string> {
  const folder = join(disk, name);
  const isNew = (await mkdir(folder, { recursive: true })) !== undefined;
  const files = {
    "README.md": `# ${name}\n\nStart it with \`npm start\`.\n`,
    "package.json": `${JSON.stringify({ name, type: "module", scripts: { start: "node src/server.js" } }, null, 2)}\n`,
    "src/server.js": `import { createServer } from "node:http";\n\ncreateServer((_request, response) => response.end("${name}")).listen(3000);\n`,
  };
  for (const [path, text] of isNew ? Object.entries(files) : []) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
  return folder;
}
