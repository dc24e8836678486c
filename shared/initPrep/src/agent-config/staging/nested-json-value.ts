import { isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";

type KeyPath = readonly string[];

/** Returns a copy with `value` at the key path, and creates missing records on the way. */
export function setNestedJsonValue(record: Readonly<JsonRecord>, [key, ...rest]: KeyPath, value: unknown): JsonRecord {
  if (key === undefined) return record;
  return { ...record, [key]: rest.length > 0 ? setNestedJsonValue(readRecord(record[key]), rest, value) : value };
}

/** Returns a copy without the value at the key path, and without records that held nothing else. */
export function deleteNestedJsonValue(record: Readonly<JsonRecord>, [key, ...rest]: KeyPath): JsonRecord {
  if (key === undefined) return record;
  const { [key]: value, ...others } = record;
  if (rest.length === 0) return others;
  if (!isRecord(value)) return record;
  const remaining = deleteNestedJsonValue(value, rest);
  return Object.keys(remaining).length > 0 ? { ...record, [key]: remaining } : others;
}
