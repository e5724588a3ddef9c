/**
 * Long texts with a comma between them. Adding strings shares their text; `join` would copy it, and a copy of
 * some megabytes takes longer than writing them anew.
 */
export const commaSeparated = (texts: Iterable<string>): string => {
  let all = ''
  for (const text of texts) all = all ? `${all},${text}` : text
  return all
}
