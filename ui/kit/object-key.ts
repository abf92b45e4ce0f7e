const keys = new WeakMap<object, number>();
let count = 0;

/**
 * A key for the row of an object that has no id. With its position as the key, a row would show
 * another object as soon as one before it goes, and a press that has begun would hit that one.
 */
export function objectKey(object: object): number {
  const key = keys.get(object) ?? ++count;
  keys.set(object, key);
  return key;
}
