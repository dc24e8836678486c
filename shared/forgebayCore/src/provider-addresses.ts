/** Where outside providers sign people in. The practice service imitates them under the same host names. */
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

/** AWS has a sign-in address for each region, and those in China have another domain. */
export function resolveAwsIdentityCenterOrigin(region: string): string {
  return `https://oidc.${region}.amazonaws.com${region.startsWith("cn-") ? ".cn" : ""}`;
}
