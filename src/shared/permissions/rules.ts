/** The rules "Always allow" and "Never allow": a tool, and mostly which of its steps, such as `Bash(git push *)`. */
import { quoted } from '../basics/words'

/**
 * Whether a line is a rule. Claude Code takes all rules as one text and ends one at each blank outside brackets, so
 * "Bash (npm test)" would allow every command, and a bracket left open would swallow the rule after it.
 */
export const isRule = (line: string): boolean =>
  /^(?:[A-Z]\w*|mcp__[^\s()]+|\*)(?:\(.+\))?$/.test(line.trim())

/** Tells of the first line that is no rule. */
export const ruleProblem = (lines: readonly string[]): string | undefined => {
  const wrong = lines.find(line => line.trim() && !isRule(line))
  return wrong && `${quoted(wrong.trim())} isn't a rule. Write it like Bash(git push *).`
}
