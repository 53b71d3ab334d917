import { isRecord } from '../../core/setting-validators';

/** The names of nested fields, such as "loudness", "target". */
export type SettingPath = readonly string[];

export function getSettingPath(record: unknown, path: SettingPath): unknown {
  return path.reduce<unknown>(
    (value, name) => (isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined),
    record,
  );
}

/** Returns a copy with another value at the path. All other parts are shared. */
export function setSettingPath<Value>(record: Value, [name, ...rest]: SettingPath, value: unknown): Value {
  const fields = isRecord(record) ? record : {};
  const inner = rest.length > 0 ? setSettingPath(getSettingPath(fields, [name]), rest, value) : value;
  return { ...fields, [name]: inner } as Value;
}
