import { execFileSync } from "node:child_process";

const SCRIPT = `
for name in $(seq $0); do
  mkdir $name && cd $name && git init -q
  for file in $(seq 50); do echo $name > $file.txt; done
  git add . && git -c user.name=Mira -c user.email=mira@example.com commit -qm Start
  echo changed >> 1.txt && echo new > new.txt && cd ..
done`;

/** Puts small repositories into a folder. Each has some history, a changed file and a new one. */
export function createRepositories(folder: string, count: number): void {
  execFileSync("sh", ["-ec", SCRIPT, String(count)], { cwd: folder });
}
