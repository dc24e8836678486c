export * from "./app-urls.ts";
export * from "./navigation-policy.ts";
export * from "./permission-policy.ts";
export * from "./security-state.ts";
