/** What a reviewer's reply says of finished work. */

export type Verdict = { readonly pass: boolean; readonly notes: string }

/**
 * Reads a reply by its last verdict line, with what stands above it as the notes. Some reviewers fail the work first
 * and give their reasons after; a reply without a verdict is a fail.
 */
export const parseVerdict = (reply: string): Verdict => {
  const lines = reply.trim().split(/\r?\n/)
  const at = lines.findLastIndex(line => VERDICT.test(line))
  const [, word, restOfLine = ''] = VERDICT.exec(lines[at] ?? '') ?? []
  if (!word) return { pass: false, notes: `${reply.trim()}\n\n${NO_VERDICT}` }
  const pass = word.toUpperCase() === 'PASS'
  const above = lines.slice(0, at).join('\n').trim()
  if (pass || firstReasons(above).length) return { pass, notes: above }
  return { pass, notes: [restOfLine, ...lines.slice(at + 1)].join('\n').trim() || above }
}

/** The first lines of a review's notes, without their bullets and numbers. */
export const firstReasons = (notes: string, most = 3): readonly string[] =>
  notes
    .split('\n')
    .map(line => line.replace(/^[-*\d.)\s]+/, '').trim())
    .filter(Boolean)
    .slice(0, most)

/** Marks may stand around it, as in bold text. */
const VERDICT = /^\W*VERDICT: *(PASS|FAIL)\b[\s*_`.,:;!–—-]*(.*)/i

const NO_VERDICT = '(The reviewer gave no verdict, so this counts as a fail.)'
