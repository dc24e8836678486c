/** Where outside providers sign people in. The client asks there, and the service on this computer answers in their place. */
export const OPENAI = {
  issuer: "https://auth.openai.com",
  api: "https://api.openai.com",
  chatGpt: "https://chatgpt.com",
};
export const ANTHROPIC = {
  webApplication: "https://claude.com",
  platform: "https://platform.claude.com",
};
