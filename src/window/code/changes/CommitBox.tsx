/*
 * Draws the commit message field and the buttons that commit, generate a message or push, and
 * keeps one unsent message per project in a map backed by recall and remember. All git work goes
 * through run, handed in by the parent together with running, which disables the buttons while
 * something is under way. The steps change the message only if it is still the text they expect,
 * so what is typed during a slow call survives. stageAll stands apart from the component because
 * the file list uses it too.
 */
import { comboText, forPlatform } from '../../../shared/app/keyActions'
import type { GitStatus } from '../../../shared/channels/git'
import { CONFLICTS_FIRST } from '../../../shared/git/conflicts'
import { api } from '../../app/state/api'
import { recall, remember, storageKey } from '../../app/state/local'
import { windowMap } from '../../app/state/windowMap'
import { Button } from '../../ui/buttons/Button'
import { useFocusBack } from '../../ui/overlays/lostFocus'
import { MenuItem, MenuLine } from '../../ui/overlays/Menu'
import { isModEnter } from '../../ui/fields/modEnter'
import { SplitButton } from '../../ui/buttons/SplitButton'
import { TextArea } from '../../ui/fields/TextField'
import type { GitStep, GitWork } from './useGitWork'

type CommitBoxProps = {
  readonly projectId: string
  readonly status: GitStatus
  readonly work: GitWork
}

const WRITING = 'Writing a commit message…'

/** The commit message, and the ways to commit. */
export const CommitBox = ({ projectId, status, work: { running, run, setNote } }: CommitBoxProps) => {
  const message = messages.useValue(projectId)
  // Takes a function rather than a text, so that a step that has waited for git compares with the
  // message of that moment and not with the one it was drawn with.
  const setMessage = (next: (now: string) => string): void => messages.change(projectId, next)
  const { staged, changes } = status
  const isClean = !staged.length && !changes.length
  // The same test picks the mode in commit: with 0 staged and 3 changed files the button reads
  // "Commit all" and git gets 'all'; with 1 staged it reads "Commit" and only what is staged goes
  // in.
  const label = staged.length ? 'Commit' : 'Commit all'
  const isBusy = running !== undefined
  const box = useFocusBack<HTMLTextAreaElement>(isBusy)

  const commit = (then?: 'push'): void => {
    const text = message.trim()
    if (!text) return setNote({ text: 'Write a commit message, or use ✦ Generate.', failed: true })
    run('Committing…', async say => {
      // If this throws, neither the clearing nor the push below is reached, and the message stays
      // for another try.
      await api.gitCommitStaged(projectId, text, staged.length ? 'staged' : 'all')
      // What was typed since is the next message.
      setMessage(now => (now === message ? '' : now))
      if (!then) return 'Committed.'
      say('Pushing…')
      await api.gitPush(projectId)
      return 'Committed and pushed.'
    })
  }
  // A text typed while the message is being written wins: the field then no longer equals the
  // message at the press, and the generated one is dropped.
  const generate: GitStep = async () => {
    const written = await api.gitGenerateMessage(projectId)
    setMessage(now => (now === message ? written : now))
  }
  // Staging comes first, so a conflict throws before a message is asked for or anything is
  // committed. From there on it works with the generated text and not with the field, so words
  // typed meanwhile are neither committed nor lost.
  const autoCommitPush: GitStep = async say => {
    await stageAll(projectId)
    const written = await api.gitGenerateMessage(projectId)
    setMessage(now => (now === message ? written : now))
    // A blank answer ends the work without a commit, and the files stay staged.
    if (!written.trim()) return
    say('Committing…')
    await api.gitCommitStaged(projectId, written, 'staged')
    // Compares with the generated text, since that is what the field holds if the step above put
    // it there.
    setMessage(now => (now === written ? '' : now))
    say('Pushing…')
    await api.gitPush(projectId)
    return `Committed and pushed: ${written.split('\n')[0]}`
  }
  return (
    <div className="commit-box">
      <TextArea
        ref={box}
        aria-label="Commit message"
        placeholder={`Message (${comboText(forPlatform('Mod+Enter'))} to ${label.toLowerCase()})`}
        rows={message.includes('\n') ? 5 : 2}
        value={message}
        onChange={text => setMessage(() => text)}
        onKeyDown={press => {
          if (!isModEnter(press)) return
          press.preventDefault()
          commit()
        }}
      />
      <div>
        <Button
          kind="quiet"
          icon="spark"
          tip="Write a message from the diff"
          disabled={isBusy || isClean}
          onClick={() => run(WRITING, generate)}
        >
          Generate
        </Button>
        <SplitButton
          kind="primary"
          disabled={isBusy || isClean}
          menuLabel="More commit options"
          menu={
            <>
              <MenuItem onClick={() => commit()}>{label}</MenuItem>
              <MenuItem onClick={() => commit('push')}>{`${label} & Push`}</MenuItem>
              <MenuLine />
              <MenuItem
                icon="spark"
                hint="Stages all, writes the message, commits and pushes"
                onClick={() => run(WRITING, autoCommitPush)}
              >
                Auto-commit & Push
              </MenuItem>
            </>
          }
          onClick={() => commit()}
        >
          {label}
        </SplitButton>
      </div>
    </div>
  )
}

const keyOf = (projectId: string): string => storageKey(`commitMessage:${projectId}`)

/** What is being written in each project. The pane goes with every change of page, and the window with a restart. */
const messages = windowMap('', {
  read: projectId => recall(keyOf(projectId)),
  write: (projectId, message) => remember(keyOf(projectId), message || null),
})

/** Stages every change as it is now, unless one is in conflict: its marks would be committed with the rest. */
export const stageAll = async (projectId: string): Promise<void> => {
  // Asks git again instead of using the drawn status, which may be older than the files. A
  // conflict throws before anything is staged, and with no changes git isn't called at all.
  const { changes } = await api.gitStatus(projectId)
  if (changes.some(({ status }) => status === 'C')) throw new Error(CONFLICTS_FIRST)
  const paths = changes.map(({ path }) => path)
  if (paths.length) await api.gitStage(projectId, paths)
}
