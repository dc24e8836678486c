import { execFileSync } from "node:child_process";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { expect, test } from "vitest";
import { printStartFiles, readAppStarts } from "./app-starts.ts";

const DEV = JSON.stringify({ scripts: { dev: "vite" } });
const NEST = JSON.stringify({ scripts: { start: "nest start", "start:dev": "nest start --watch" } });
const FLASK = "from flask import Flask\n\napp = Flask(__name__)\n";
const INSTALL = "python3 -m pip install -r requirements.txt";

test.each<[name: string, files: Record<string, string>, commands: string[]]>([
  ["a package starts the packages inside it", { "package.json": DEV, "web/package.json": DEV }, ["npm run dev"]],
  ["Nest", { "package.json": NEST }, ["npm run start:dev"]],
  ["Flask", { "app.py": FLASK, "requirements.txt": "Flask" }, [`${INSTALL} && python3 -m flask --app app --debug run`]],
  [
    "a Flask factory in a package, beside a front end",
    { "shop/__init__.py": "def create_app():\n    app = Flask(__name__)\n", "web/package.json": DEV },
    ["cd web && npm run dev", "python3 -m flask --app shop --debug run"],
  ],
  [
    "FastAPI, but not an example in its docs",
    { "api/app/main.py": "app = FastAPI()", "api/requirements.txt": "", "api/docs/a.py": "app = FastAPI()" },
    [`cd api && ${INSTALL} && python3 -m uvicorn app.main:app --reload`],
  ],
  ["Django", { "manage.py": "", "shop/wsgi.py": "" }, ["python3 manage.py runserver"]],
  ["a Makefile", { Makefile: "build:\n\tgo build\nrun: build\n\t./shop\n" }, ["make run"]],
  ["a Procfile", { Procfile: "web: bin/shop --port $PORT\n" }, ["export PORT=5000 && bin/shop --port $PORT"]],
  ["a script before a Procfile", { Procfile: "web: npm start", "package.json": DEV }, ["npm run dev"]],
  [
    "a pnpm workspace",
    {
      "package.json": JSON.stringify({ packageManager: "pnpm@9.1.0+sha512.1a; rm", scripts: { dev: "pnpm -r dev" } }),
      "pnpm-workspace.yaml": "",
      "web/package.json": DEV,
    },
    ["npx --yes pnpm@9.1.0 install && npx --yes pnpm@9.1.0 run dev"],
  ],
  [
    "packages of yarn and npm in a workspace without a script",
    {
      "package.json": JSON.stringify({ workspaces: ["*"], packageManager: "yarn@4.9.1" }),
      "api/package-lock.json": "",
      "api/package.json": DEV,
      "web/package.json": JSON.stringify({ scripts: { dev: "vite" }, devDependencies: { vite: "7" } }),
    },
    [
      "cd api && npm run dev",
      "cd web && npx --yes @yarnpkg/cli-dist@4.9.1 install && npx --yes @yarnpkg/cli-dist@4.9.1 run dev",
    ],
  ],
  [
    "yarn, known by its lock file alone",
    { "package.json": JSON.stringify({ workspaces: ["web"], scripts: { start: "node ." } }), "yarn.lock": "" },
    ["npx --yes yarn install && npx --yes yarn run start"],
  ],
])("how a project starts: %s", (_name, files, commands) => {
  const project = createTestProject();
  project.write(files);
  const output = execFileSync("/bin/sh", ["-c", printStartFiles(["."])], { cwd: project.root, encoding: "utf8" });
  expect(readAppStarts(output).map(({ command }) => command)).toEqual(commands);
});
