/** What stays out of a history that the app began without being asked. Pictures belong to a project. */
const QUIET_IGNORES: readonly string[] = [
  '*.mp4',
  '*.mov',
  '*.avi',
  '*.mkv',
  '*.mp3',
  '*.wav',
  '*.zip',
  '*.dmg',
  'node_modules/',
  'dist/',
]

/** The text to append to an ignore file so that it has all of those but the skipped ones; empty when it has. */
export const ignoreBlock = (existing: string, skip: readonly string[] = []): string => {
  const present = new Set([...existing.split('\n'), ...skip].map(bare))
  const missing = QUIET_IGNORES.filter(line => !present.has(bare(line)))
  if (!missing.length) return ''
  const gap = existing.endsWith('\n') ? '\n' : '\n\n'
  const heading = "# Big media and build output, kept out of the project's history"
  return `${existing.trim() ? gap : ''}${[heading, ...missing].join('\n')}\n`
}

const bare = (line: string): string => line.trim().replaceAll(/^\/|\/$/g, '')
