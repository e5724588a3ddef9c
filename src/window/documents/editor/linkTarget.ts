/**
 * The address that someone means who types a link: as it stands, or with "https://" in front when it can only be a
 * web page. "notes.md" looks like one too, unless the project has that file.
 */
export const linkTarget = async (
  typed: string,
  isFile: (path: string) => Promise<boolean>,
): Promise<string> => {
  const text = typed.trim()
  if (/^(?:[a-z]+:\/\/|mailto:|[/.#])/i.test(text) || !/^[^/]*\./.test(text)) return text
  return (await isFile(text.replace(/[?#].*/, '')).catch(() => false)) ? text : `https://${text}`
}
