/** Where outside providers sign people in. The client asks there, and the service on this computer answers in their place. */
export const OPENAI = {
  issuer: "https://auth.openai.com",
  api: "https://api.openai.com",
  chatGpt: "https://chatgpt.com",
};
export const ANTHROPIC = {
  webApplication: "https://claude.com",
  platform: "https://platform.claude.com",
  chat: "https://claude.ai",
};
export const GOOGLE = {
  accounts: "https://accounts.google.com",
  api: "https://www.googleapis.com",
};

/** AWS signs people in at a place of its own for each region, and China is a partition by itself. */
export function resolveAwsIdentityCenterOrigin(region: string): string {
  return `https://oidc.${region}.amazonaws.com${region.startsWith("cn-") ? ".cn" : ""}`;
}
