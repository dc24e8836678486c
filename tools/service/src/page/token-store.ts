import { clientMethod } from "./client-objects.ts";
import { describeFailure } from "./format.ts";

/** Where logins lie: inside the desktop client in its own store, which its main process reads too. */
export const tokenStore = {
  async get(key: string): Promise<string | null> {
    const get = clientMethod("desktopAuth.getTokenStorageItem");
    try {
      return get ? ((await get(key)) as string | null) : localStorage.getItem(key);
    } catch (error) {
      throw new Error(`Your sign-in can't be read on this computer. ${describeFailure(error)}`, { cause: error });
    }
  },
  async set(key: string, value: string): Promise<void> {
    const set = clientMethod("desktopAuth.setTokenStorageItem");
    if (set) await set(key, value);
    else localStorage.setItem(key, value);
  },
  async remove(key: string): Promise<void> {
    const remove = clientMethod("desktopAuth.removeTokenStorageItem");
    if (remove) await remove(key);
    else localStorage.removeItem(key);
  },
};
