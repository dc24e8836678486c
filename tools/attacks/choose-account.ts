/** Does the person's part of a sign-in in the browser. */
export async function chooseAccount(address: string, name: string): Promise<void> {
  const page = await (await fetch(address)).text();
  const link = [...page.matchAll(/class="account".*? href="([^"]+)"[\s\S]*?<span>([^<]+)/g)].find(
    ([, , who]) => who === name,
  )!;
  const answer = await fetch(new URL(link[1]!.replaceAll("&amp;", "&"), address));
  if (!answer.ok) throw new Error(`The sign-in ended with ${answer.status}.`);
}
