/*
 * Walks a JSON schema depth first and returns the first mistake it meets, or null. Each object
 * must forbid additional properties and require all that it declares. The path grows on the way
 * down, so a message can begin with `the answer.envFiles[].path`.
 */
import { isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";

/** What the real models would refuse in the JSON schema of an answer, or null. */
export function findSchemaMistake(schema: JsonRecord, path = "the answer"): string | null {
  if (isRecord(schema.items)) return findSchemaMistake(schema.items, `${path}[]`);
  // Leaves such as strings end the walk. Only at the top is a type other than object a mistake.
  if (schema.type !== "object") return path === "the answer" ? "the answer must be an object." : null;
  const properties = readRecord(schema.properties);
  const required = Array.isArray(schema.required) ? schema.required : [];
  if (schema.additionalProperties !== false) return `${path} must have "additionalProperties": false.`;
  const optional = Object.keys(properties).find((name) => !required.includes(name));
  if (optional) return `${path} must list "${optional}" in "required".`;
  for (const [name, property] of Object.entries(properties)) {
    const mistake = findSchemaMistake(readRecord(property), `${path}.${name}`);
    if (mistake) return mistake;
  }
  return null;
}
