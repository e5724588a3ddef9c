/*
 * Pins the pause between failed landings and the words that a person or an agent reads when a
 * landing or a push goes wrong. The texts are worked out from raw git output, so the inputs copy
 * its line endings, padding and prefixes. Those details matter, as the parsing goes by line starts
 * and by the bracketed summary of a refused push.
 */
import { expect, test } from 'vitest'
import { landRetryWait } from './rules'
import { conflictLines, landErrorReason, pushProblem, withConflict } from './texts'

test('the wait doubles up to the longest', () => {
  // No failures count as one, so 0 and 1 both give 60. Five give 60 * 16 = 960, and six would give
  // 1920, which the longest wait cuts to 1800. At 2000 the power overflows to Infinity, and the
  // minimum still gives 1800.
  expect([0, 1, 2, 5, 6, 2000].map(tries => landRetryWait(tries, 60, 1800))).toEqual([
    60, 60, 120, 960, 1800, 1800,
  ])
})

test('what is in the way counts before GitHub does, and says whether it is only staged', () => {
  const reason = (staged: boolean) => landErrorReason(['a', 'b'], { staged, hasPr: true })
  expect(reason(false)).toContain('unsaved edits to 2 of the same files')
  expect(reason(true)).toContain('you have staged 2 files without committing them')
})

test("of git's account, at most eight lines are kept, and those that tell if there are any", () => {
  const lines = (word: string) => Array.from({ length: 12 }, (_, at) => `${word} ${at}`)
  // The progress line ends in a bare carriage return, which has to split lines too, or it would
  // stick to the first conflict.
  const said = `Rebasing (1/2)\r${lines('CONFLICT').join('\nhint: no\n')}`
  expect(conflictLines(said).split('\n')).toEqual(lines('CONFLICT').slice(0, 8))
  // No line here speaks of a conflict or a merge, so the first eight of them all stand in.
  expect(conflictLines(lines('other').join('\n')).split('\n')).toEqual(lines('other').slice(0, 8))
})

test('a brief tells of the last conflict only, and keeps what was written around it', () => {
  // The hint itself contains "conflicts", so advice has to be dropped before the telling lines are
  // picked.
  const said =
    'Auto-merging menu.md\nCONFLICT (content): Merge conflict in menu.md\nhint: Resolve all conflicts manually'
  const first = withConflict(
    'Do soup.',
    'dev',
    'A rebase is under way in the checkout. Finish it or abort it.',
    1,
  )
  // The old section is found by its heading, its "This branch" line and its closing fence. A
  // change to that wording in the brief has to be made in the pattern too, or old sections pile
  // up.
  const second = withConflict(`${first}\n\nHot, please.`, 'dev', said, 1)
  expect(second).toMatch(/^Do soup\.\n\nHot, please\.\n\n## Merge conflict \(try 1\)\n\nThis branch /)
  expect(second).toMatch(/\n\n```text\nCONFLICT \(content\): Merge conflict in menu\.md\n```$/)
})

// A plain "[rejected]" is no refusal by origin, which takes "[remote rejected]". The first line
// that isn't blank and doesn't start with "To " is used, without its prefixes and with exactly one
// full stop.
test.each([
  [
    "fatal: unable to access 'https://x.org/': Couldn't connect to server\n",
    "unable to access 'https://x.org/': Couldn't connect to server.",
  ],
  [
    'git@x.org: Permission denied (publickey).\nfatal: Could not read from remote repository.',
    'git@x.org: Permission denied (publickey).',
  ],
  [
    "To x.org:shop\n ! [rejected] dev -> dev (stale info)\nerror: failed to push some refs to 'x.org:shop'",
    '[rejected] dev -> dev (stale info).',
  ],
])('of a push that never got through, the person reads one line: %j', (said, line) => {
  expect(pushProblem('dev', said)).toBe(`${line} The next merge tries again.`)
})

// Origin's words are its "remote:" lines, without padding or blank ones. In the last row the only
// such line is git's own "hook declined", so the summary in brackets stands in. The word "ticket"
// turns the advice from push rights to rewording.
test.each([
  [
    'remote: error: GH006: Protected branch update failed for refs/heads/dev.        \nremote: \nremote: error: Changes must be made through a pull request.        \nTo x.org:shop\n ! [remote rejected] dev -> dev (protected branch hook declined)',
    'GH006: Protected branch update failed for refs/heads/dev. Changes must be made through a pull request. Allow pushes to dev there, or',
  ],
  [
    'remote: policy: "Soup" has no ticket number        \nTo x.org:shop\n ! [remote rejected] dev -> dev (pre-receive hook declined)',
    'policy: "Soup" has no ticket number. Reword what it names on dev',
  ],
  [
    'remote: error: hook declined to update refs/heads/dev        \n ! [remote rejected] dev -> dev (hook declined)',
    'hook declined. Allow pushes to dev there',
  ],
])("of a push that origin refuses, the person reads origin's own words: %j", (said, words) => {
  expect(pushProblem('dev', said)).toContain(`origin refuses it: ${words}`)
})
