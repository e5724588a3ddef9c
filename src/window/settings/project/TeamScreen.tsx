/*
 * Shows a team's manager and hires, lets the owner add or let go of people, and offers the next
 * suggested hire. Adding by hand and letting go call the api, then read the files again and report
 * through one attempt. A suggestion goes another way: it is sent as an action that gives no
 * answer, so its outcome is worked out from later office state. Only one of the two reports shows
 * at a time, which is why each kind of deed clears the other's.
 */
import type { KeyboardEvent } from 'react'
import { useContext, useEffect, useState } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import { suggestedHire } from '../../../shared/agents/roleOf'
import type { AgentFile } from '../../../shared/channels/agents'
import { suggestedSpecialists } from '../../../shared/focused/plan'
import { api } from '../../app/state/api'
import { emptyOffice, type OfficeState } from '../../app/state/officeState'
import { OfficeContext } from '../../app/officeContext'
import { useStable } from '../../app/state/stable'
import { meansToLetGo } from '../../focused/people/hireMenu'
import { Button } from '../../ui/buttons/Button'
import { errorText } from '../../ui/format'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { TextField } from '../../ui/fields/TextField'
import { useAttempt } from '../useAttempt'

type TeamScreenProps = {
  readonly projectId: string
  /**
   * Where the people shown come from. The length also tells whether a suggested hire has arrived.
   */
  readonly files: readonly AgentFile[]
  readonly readFiles: () => Promise<void>
  readonly onBack: () => void
}

/** Whom the owner can hire and let go: neither the manager nor those who come with the app. */
export const hiresOf = (files: readonly AgentFile[]): readonly AgentFile[] =>
  files.filter(({ orchestrator, builtIn }) => !orchestrator && !builtIn)

/** The people of a business, as its owner hires them and lets them go. All of it acts at once. */
export const TeamScreen = ({ projectId, files, readFiles, onBack }: TeamScreenProps) => {
  const { running, note, attempt, clearNote } = useAttempt()
  const { projectId: openId, office: openOffice, act } = useContext(OfficeContext)
  // The context holds the project that is open, which needn't be the one in these settings. For
  // another one there is no office, and so no suggestion.
  const office = openId === projectId ? openOffice : undefined
  const suggested = useSuggestion(office, act, files.length)
  // The attempt's note goes first, but the two seldom compete: tryTo forgets the suggestion, and
  // the suggestion's button clears the note.
  const line = note ?? suggested.note
  /** When that fails, those who are known already still show. */
  const readAgain = useStable(() => readFiles().catch(() => undefined))
  // The void matters: an effect may only return a cleanup function, and this would otherwise
  // return a promise.
  useEffect(() => void readAgain(), [readAgain])

  /** One thing is said at a time: how the last deed went. */
  const tryTo = (work: () => Promise<unknown>, done: string, failed: string): Promise<boolean> => {
    // Drops the report on an earlier suggestion, so that the coming note stands alone.
    suggested.forget()
    return attempt(done, async () => {
      try {
        await work()
      } catch (error) {
        // Puts the deed before the reason, as in "Couldn't add Ann: " and then the error's text,
        // and keeps the first error as its cause.
        throw new Error(`${failed}: ${errorText(error)}`, { cause: error })
      }
      // Stands outside the try and swallows its own failure, so a deed that worked isn't reported
      // as failed because the list couldn't be read.
      await readAgain()
      return done
    })
  }
  const letGo = async (hire: AgentFile): Promise<void> => {
    // The dialog's Cancel doesn't bring them back.
    if (!(await meansToLetGo(hire, office ?? emptyOffice))) return
    // Taken out before the wait, so the message can still name them once they are gone from the
    // list.
    const { id, name } = hire
    await tryTo(
      () => api.deleteAgent(projectId, id),
      `${name} has left the team. You can hire someone again any time.`,
      `Couldn't let ${name} go`,
    )
  }
  const manager = files.find(({ orchestrator }) => orchestrator)

  return (
    <>
      <Button ref={takeLostFocus} kind="link" icon="arrow-left" className="team-back" onClick={onBack}>
        Back to settings
      </Button>
      <PrefGroup title="Team">
        <ul className="team-list">
          {manager && (
            <li>
              <Person name={manager.name} job="Runs the team and plans the work" />
            </li>
          )}
          {hiresOf(files).map(hire => (
            <li key={hire.id}>
              <Person name={hire.name} job={hire.role} />
              <Button
                size="small"
                label={`Let go of ${hire.name}`}
                disabled={running !== undefined}
                onClick={() => void letGo(hire)}
              >
                Let go
              </Button>
            </li>
          ))}
        </ul>
        {line && (
          <p className={line.failed ? 'field-problem' : 'muted'} role={line.failed ? 'alert' : 'status'}>
            {line.text}
          </p>
        )}
      </PrefGroup>
      <AddHire
        busy={running !== undefined}
        onAdd={(name, job) =>
          tryTo(
            () =>
              api.addAgent(projectId, { name, role: job || name, instructions: instructionsFor(name, job) }),
            `Added ${name}.`,
            `Couldn't add ${name}`,
          )
        }
      />
      {suggested.next !== undefined && (
        <PrefGroup
          title={`Suggested next: ${suggested.next}`}
          hint={suggested.why}
          aside={
            <Button
              kind="primary"
              busy={suggested.adding}
              onClick={() => {
                // Clears the last deed's note, which would otherwise hide what becomes of this
                // suggestion.
                clearNote()
                suggested.add()
              }}
            >
              Add
            </Button>
          }
        />
      )}
    </>
  )
}

/**
 * The job is left out when it is blank or the same as the name, as it is for a hire added without
 * one.
 */
const Person = ({ name, job }: { readonly name: string; readonly job: string }) => (
  <span className="team-person">
    <span className="clip" data-tip={name}>
      {name}
    </span>
    {job && job !== name && (
      <span className="clip setting-hint" data-tip={job}>
        {job}
      </span>
    )}
  </span>
)

type AddHireProps = {
  readonly busy: boolean
  /** Gives whether the hire was added. */
  readonly onAdd: (name: string, job: string) => Promise<boolean>
}

const AddHire = ({ busy, onAdd }: AddHireProps) => {
  const [name, setName] = useState('')
  const [job, setJob] = useState('')
  const add = async (): Promise<void> => {
    // Enter comes here without the button, so being busy and a blank name are checked again. The
    // fields are cleared only after a success, so a failed try can be repeated without typing it
    // anew.
    if (busy || !name.trim() || !(await onAdd(name.trim(), job.trim()))) return
    setName('')
    setJob('')
  }
  const addOnEnter = (press: KeyboardEvent): void => {
    // Enter that confirms an input method's word must not add a half-typed hire.
    if (press.key !== 'Enter' || press.nativeEvent.isComposing) return
    press.preventDefault()
    void add()
  }
  return (
    <PrefGroup title="Add a hire">
      <div className="team-add">
        <TextField
          label="Name"
          placeholder="Bookkeeper"
          value={name}
          onChange={setName}
          onKeyDown={addOnEnter}
        />
        <TextField
          label="What do they do?"
          placeholder="Keeps the books"
          value={job}
          onChange={setJob}
          onKeyDown={addOnEnter}
        />
        <Button disabled={busy || !name.trim()} onClick={() => void add()}>
          Add hire
        </Button>
      </div>
    </PrefGroup>
  )
}

/**
 * For Bookkeeper and "Keeps the books." it starts "You are the team's Bookkeeper. Your job: Keeps
 * the books." One full stop at the end of the job is cut, as the sentence brings its own. A blank
 * job gives an empty entry, which the filter drops.
 */
const instructionsFor = (name: string, job: string): string =>
  [
    `You are the team's ${name}.`,
    job && `Your job: ${job.replace(/\.$/, '')}.`,
    'Do the work the manager gives you, in plain words for a business owner.',
    'When something is unclear, pick the simplest reading, say so, and go on.',
    'Finish with a short summary of what you made and where to find it.',
  ]
    .filter(Boolean)
    .join(' ')

/**
 * What is remembered of a suggestion that was accepted, enough to recognise its outcome later.
 */
type Added = {
  readonly proposalId: string
  readonly name: string
  /**
   * The time in milliseconds of the yes. Errors in the chat from before it belong to something
   * else.
   */
  readonly at: number
  /** How many were listed then. */
  readonly listed: number
}

/** Whom a lead of the open project would add next, and what became of the last one that the owner said yes to. */
const useSuggestion = (
  office: OfficeState | undefined,
  act: ((action: OfficeAction) => void) | undefined,
  listed: number,
) => {
  const [added, setAdded] = useState<Added>()
  // Only the first suggestion is offered, and without an office there is none.
  const [next] = suggestedSpecialists(office?.proposals ?? [])
  // Worked out anew in each render from the current office and list. Undefined means that nothing
  // was accepted or that the outcome is still open; in the second case the button stays busy while
  // the same suggestion is next.
  const note = office && added && outcomeOf(added, office, listed)
  return {
    next: next && suggestedHire(next.member),
    why: next?.why,
    note,
    adding:
      !note &&
      added?.proposalId === next?.proposalId &&
      added?.name === next?.member.name &&
      next !== undefined,
    add: (): void => {
      if (!next) return
      // Keeps the member's own name, not the one shown by suggestedHire, because outcomeOf looks
      // for it among the proposal's members. The length is noted before the action is sent: from 4
      // people, success needs at least 5.
      setAdded({ proposalId: next.proposalId, name: next.member.name, at: Date.now(), listed })
      act?.(next.add)
    },
    forget: () => setAdded(undefined),
  }
}

/**
 * The engine doesn't answer an action: the proposal shows that it worked, and the proposer's chat why it didn't. It
 * has worked once they are in the list, whose buttons move then.
 */
const outcomeOf = (added: Added, { proposals, messages }: OfficeState, listed: number) => {
  // There are three results: a success, a failure, or undefined while it is still open.
  const { proposalId, name, at } = added
  const proposal = proposals.find(({ id }) => id === proposalId)
  // A proposal that is no longer there leaves status undefined, so it never counts as a success.
  const { status, agent, members = [] } = proposal ?? {}
  // It may go on with whoever else it suggests.
  const offered = status === 'proposed' ? [agent, ...members] : []
  // Approval of the whole proposal counts, and so does a proposal that is still open but no longer
  // names this person. If it offered Ann and Ben and now holds only Ben, Ann was taken.
  if (status === 'approved' || (status === 'proposed' && !offered.some(hire => hire?.name === name))) {
    // Accepted but not yet in the list is still open, so the success isn't announced before the
    // person shows.
    return listed > added.listed ? { text: `Added ${name}.`, failed: false } : undefined
  }
  // Looks in the chat of whoever made the proposal for the newest error note since the yes.
  const problem = messages[proposal?.fromId ?? '']?.findLast(
    message => message.at >= at && message.kind === 'note' && message.tone === 'error',
  )
  // The kind is asked again for TypeScript, as the combined test above doesn't narrow the type of
  // what findLast returns.
  return problem?.kind === 'note' ? { text: problem.text, failed: true } : undefined
}
