/** Runs of a project's checks, as agents make them: which commands these are, and whether two ended alike. */

const TOOLS = [
  'tests?|vitest|jest|mocha|pytest|playwright|rspec',
  'tsc|typecheck|lint|eslint',
  'build|cargo|make|xcodebuild|gradle|mvn',
  'go\\s+(?:test|build|vet)|swift\\s+(?:test|build)',
]

const CHECK_TOOL = new RegExp(`\\b(?:${TOOLS.join('|')})\\b`, 'i')

/** Whether a command's result says how the work is going. */
export const isCheckCommand = (command: string): boolean => CHECK_TOOL.test(command)

/**
 * What a run found, as a text that is the same when the same failures come again, and another when there are
 * fewer of them or others.
 */
export const checkSignature = (output: string, failed: boolean): string => {
  const findings = normalizeOutput(output)
    .split('\n')
    .map(line => line.trim())
    .filter(line => FINDING.test(line))
  return [failed ? 'failed' : 'ok', [...new Set(findings)].toSorted().join('\n')].join('\n')
}

const FINDING = /fail|error|✗|×|✘|panic|assert|expected|\d (?:passed|failed|failing|errors?)\b/i

/** Output without what changes on every run: colours, times, ids and temporary paths. */
export const normalizeOutput = (output: string): string =>
  CHANGING.reduce((text, [pattern, name]) => text.replaceAll(pattern, name), output).trim()

/** In this order: what is left of a date would count as an id. */
const CHANGING: readonly (readonly [pattern: RegExp, name: string])[] = [
  // oxlint-disable-next-line no-control-regex -- it is the escape character of terminals
  [/\x1B\[[\d;]*[A-Za-z]/g, ''],
  [/\d{4}-\d\d-\d\d[T ][\d:.]+Z?/g, '<time>'],
  [/\b\d{1,2}:\d\d:\d\d(?:\.\d+)?/g, '<time>'],
  [/\b\d+(?:\.\d+)? ?(?:ms|s|sec|seconds|m|min)\b/g, '<dur>'],
  [/\b[0-9a-f]{7,40}\b/g, '<id>'],
  [/(?<![\w.~-])(?:\/private)?\/(?:tmp|var\/folders)\/\S*/g, '<tmp>'],
  [/[ \t]+/g, ' '],
]
