/** Resolves to the page's title as soon as that differs from the one shown. */
export function awaitTitle(_store: unknown, shown: string): Promise<string> {
  return new Promise((resolve) => {
    const observer = new MutationObserver(look);
    observer.observe(document.head ?? document, { childList: true, characterData: true, subtree: true });
    look();

    function look(): void {
      if (document.title === shown) return;
      observer.disconnect();
      resolve(document.title);
    }
  });
}
