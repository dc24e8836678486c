/*
 * Answers who is signed in, and reads or changes that person's choice of agents. Everything is
 * taken from the account that requireViewer returns, and changes are written straight to it.
 */
import { isBoolean } from "../../find-mismatch.ts";
import { type BackendFunctions, mutation, query, requireViewer } from "../backend-function.ts";

/** Who is signed in, and what they chose. */
export const viewerFunctions: BackendFunctions = {
  "hello:getViewer": query({}, (context) => {
    const { id, email, name } = requireViewer(context);
    return { userId: id, email, name, computerAccessAvailable: true };
  }),

  "userSettings:getForViewer": query({}, (context) => ({ ...requireViewer(context).agents })),

  "userSettings:setForViewer": mutation({ usesCodex: isBoolean, usesClaudeCode: isBoolean }, (context, agents) => {
    // Replaces the earlier settings as a whole, which works because both choices are required
    // arguments. The stored time is also the one returned.
    requireViewer(context).agents = { ...agents, updatedAt: context.now };
    return { updatedAt: context.now };
  }),

  "e2bTokens:getResolvedForViewer": query({}, (context) => ({
    apiKey: requireViewer(context).hostingKey,
    source: "shared",
  })),
};
