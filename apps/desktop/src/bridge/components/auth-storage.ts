import type { DesktopAuthStorage } from "../../sign-in/auth-storage.ts";
import { missing } from "./operation.ts";

const NO_SIGN_IN = "Desktop sign-in unavailable.";

export const authStorage = {
  getItem: missing<DesktopAuthStorage["getItem"]>(NO_SIGN_IN),
  setItem: missing<DesktopAuthStorage["setItem"]>(NO_SIGN_IN),
  setItems: missing<DesktopAuthStorage["setItems"]>(NO_SIGN_IN),
  removeItem: missing<DesktopAuthStorage["removeItem"]>(NO_SIGN_IN),
};
