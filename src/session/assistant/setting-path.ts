import { isRecord } from '../../core/setting-validators';

/** Names from the outer record inwards, such as "loudness", "target". */
export type SettingPath = readonly string[];

export function getSettingPath(record: unknown, path: SettingPath): unknown {
  return path.reduce<unknown>(
    (value, name) => (isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined),
    record,
  );
}

/** A copy with another value at the path. Everything beside the path stays the same object. */
export function setSettingPath<Value>(record: Value, [name, ...rest]: SettingPath, value: unknown): Value {
  const fields = isRecord(record) ? record : {};
  const inner = rest.length > 0 ? setSettingPath(getSettingPath(fields, [name]), rest, value) : value;
  return { ...fields, [name]: inner } as Value;
}
