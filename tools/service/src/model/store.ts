/*
 * Keeps one mutable model and, after an edit, calls its watchers synchronously, before the edit's
 * result is returned.
 */
import type { Model } from "./model.ts";

export interface Store {
  readonly model: Model;
  /** Changes the model, then calls all listeners. */
  change<T>(edit: (model: Model) => T): T;
  watch(listener: () => void): () => void;
}

export function createStore(model: Model): Store {
  const listeners = new Set<() => void>();
  return {
    model,
    change(edit) {
      // If the edit throws, no listener runs, even if part of the model has already changed.
      const result = edit(model);
      for (const listener of listeners) listener();
      return result;
    },
    watch(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
