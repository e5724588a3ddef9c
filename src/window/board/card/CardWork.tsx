/** The work on a card: its review, its branch, its checks, its pull request, and who does it. */
import { useState } from 'react'
import { capitalized, paragraphs, plural } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { isUnstartedColumn } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import { hasTeammates } from '../../../shared/board/people'
import { changesElsewhere } from '../../../shared/board/workReport'
import type { FieldsOf } from '../../../shared/channels/actions'
import { COMMANDS_STAY, LATER_EDITS, type TurnChanges } from '../../../shared/chat/work'
import { canApprove, isLanding, waitsOnGitHub } from '../../../shared/landing/outcome'
import { asItStands, taskWord } from '../../../shared/standing/taskWords'
import type { Task, TaskChecks } from '../../../shared/tasks/tasks'
import { isActiveTask } from '../../../shared/tasks/tasks'
import { AgentLink } from '../../agents/AgentLink'
import { agentName } from '../../agents/agentName'
import { raise } from '../../app/appEvents'
import { atFirstUse } from '../../app/atFirstUse'
import { standingsOf } from '../../app/state/standings'
import { isBelow } from '../../code/files/fileRef'
import { changesOf } from '../../code/review/cardChanges'
import { useRepoState } from '../../code/useRepoState'
import { visibleText } from '../../markdown/visibleText'
import { PrFeedbackPanel } from '../../code/pullRequests/PrFeedbackPanel'
import { useKnownTeam } from '../../server/useTeam'
import { askFirst } from '../../ui/overlays/askFirst'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { timeAgo } from '../../ui/format'
import { Icon } from '../../ui/signs/Icon'
import { Select } from '../../ui/fields/Select'
import { agentChoices } from '../cardChoices'
import { money, tokens } from '../status/figures'
import { WebLink } from '../../ui/WebLink'
import type { CardScene } from './cardScene'

/**
 * The viewer's module is named only inside a function, through a dynamic import, so loading the
 * card's sections doesn't load the diff viewer with them.
 */
const DiffViewer = atFirstUse(async () => (await import('../../code/review/DiffViewer')).DiffViewer)

/**
 * Shows a review only once it has a verdict. Any verdict other than 'pass' reads "sent back", so a
 * further kind of verdict would need its own wording here.
 */
export const ReviewResult = ({ card: { review }, office: { agents } }: CardScene) => {
  if (!review || review.verdict === 'running') return null
  // A person's value carries a prefix, as personChoices builds it: "person:Ann" reads "Ann". The
  // pattern is anchored, so the same letters further on in a name stay.
  const by = agentName(agents, review.by).replace(/^person:/, '')
  return (
    <section>
      <header>
        <h3>{`Review: ${review.verdict === 'pass' ? 'passed' : 'sent back'}`}</h3>
        <span className="muted small">{` by ${by}, ${timeAgo(review.at)}`}</span>
      </header>
      {review.notes && <p className="read card-question">{visibleText(review.notes)}</p>}
    </section>
  )
}

/** The way to what was changed; nothing for work in the project's own folder. */
export const ReviewChanges = ({ card, task, office, onReview }: Reviewing) => {
  if (changesOf(card, office.worktrees)) {
    return (
      <Button kind={awaitsReview(card) ? 'secondary' : 'link'} onClick={onReview}>
        Review changes
      </Button>
    )
  }
  // A pull request shows them to everybody.
  const elsewhere = !card.prUrl && changesElsewhere(card, task)
  // With a pull request, or with no answer from changesElsewhere, this yields a falsy value that
  // React draws as nothing.
  return elsewhere && <p className="muted">{`The changes are ${elsewhere}.`}</p>
}

/**
 * Branch takes the same props as ReviewChanges because it hands its whole scene on to it.
 */
type Reviewing = CardScene & { readonly onReview: () => void }

/** The changes themselves. They stay open while the card moves on, and with it the button that led here. */
export const ChangesViewer = ({
  card,
  projectId,
  office,
  onClose,
}: CardScene & { readonly onClose: () => void }) => {
  // Worked out anew on each render from the current card and worktrees, so the viewer follows
  // them. When no source is left, nothing is drawn, though the parent may still hold the viewer
  // open.
  const source = changesOf(card, office.worktrees)
  return source && <DiffViewer {...{ projectId, source, onClose }} />
}

/** What to look at then stands beside the decision, at the card's top. */
export const awaitsReview = ({ column }: BoardCard): boolean => column === 'review'

/**
 * Takes the first case that fits: a landed card without a worktree gets its closing note, a card
 * that works in its parent's branch gets a pointer to the parent, and a card with its own worktree
 * gets the branch and the buttons to merge, open a pull request or discard. A card that fits none
 * draws nothing.
 */
export const Branch = (scene: Reviewing) => {
  const { card, task, projectId, office, settings, act } = scene
  // Stands above the early returns because hooks must run in the same order on every render. Only
  // a card with its own worktree passes the project, as the pull request button is the one reader
  // of this state.
  const { state: repo } = useRepoState(card.id in office.worktrees ? projectId : undefined)
  const { id, title, prUrl, doneNote, landedAs } = card
  const worktree = office.worktrees[id]
  // False in the review column, which React draws as nothing. Inside this section the button
  // therefore has its link look, since ReviewChanges makes it secondary only in that column.
  const review = !awaitsReview(card) && <ReviewChanges {...scene} />
  // The note loses its leading "Done · " because the heading gives the context: "Done · merged
  // into main" leaves "merged into main", which is then capitalized. Without a note it falls back
  // to "merged".
  if (!worktree && landedAs) {
    return (
      <section>
        <h3>Branch</h3>
        <div className="card-inline">
          <span className="muted">{capitalized(doneNote?.replace(/^Done · /, '') ?? 'merged')}</span>
          {review}
        </div>
      </section>
    )
  }
  if (!worktree) {
    // The lookup finds nothing for a card without a parent, or with one that is no longer on the
    // board, and then the section is left out.
    const parent = cardsById(office.board).get(card.parentId)
    return (
      parent && (
        <section>
          <h3>Branch</h3>
          <p className="muted">{`Shares “${visibleText(parent.title)}”'s branch and lands with it.`}</p>
        </section>
      )
    )
  }

  const { branch, base, path, setup, refusal } = worktree
  // Both a flag and a tooltip: undefined means no agent is at work, and any text both disables the
  // landing buttons and says why.
  const atWork = task && isActiveTask(task.status) ? 'An agent is still working on it' : undefined
  const onGitHub = waitsOnGitHub(card, office.worktrees)
  // Waiting on GitHub is ruled out first, so that a card held up there doesn't claim to be
  // merging.
  const isMerging = !onGitHub && isLanding(card, office.worktrees)
  // The GitHub reason counts only while the card can't be approved. When it can't be and there is
  // no such reason, this stays undefined and doesn't disable the merge button.
  const waitsFor = canApprove(card, office.worktrees) ? undefined : onGitHub
  // One that somebody has closed can have a successor.
  const isOffered = Boolean(prUrl) && !worktree.pr?.isClosed
  // The resolved setting wins over the plain one. Until the settings arrive this is false, so
  // merging comes first. It decides both the order of the two buttons and which of them has the
  // soft look.
  const byPr = (settings?.landingResolved ?? settings?.landing) === 'pr'
  // Merge, pull request and discard all go out as one action and differ only in how.
  const land = (how: FieldsOf<'card_land'>['how']): void => act({ type: 'card_land', id, how })
  const discard = async (): Promise<void> => {
    const question = `Throw away all work on “${visibleText(title)}”?`
    // A pull request that is already closed isn't mentioned, as there is none left to close.
    const text = isOffered
      ? 'This deletes its branch and closes its pull request.'
      : 'This deletes its branch.'
    if (await askFirst({ question, text, deed: 'Discard', danger: true })) land('discard')
  }
  // The agent's work is given as the reason before any wait on GitHub, and the same expression
  // disables the button, so a button disabled for either cause explains itself.
  const merge = (
    <Button
      key="merge"
      kind={byPr ? 'secondary' : 'soft'}
      busy={isMerging}
      disabled={(atWork ?? waitsFor) !== undefined}
      tip={atWork ?? waitsFor}
      onClick={() => land('merge')}
    >
      {isMerging ? `Merging into ${base}…` : `Merge into ${base}`}
    </Button>
  )
  // Only an explicit false from the repo state disables this; while the state is unknown the
  // button stays usable. An open pull request needs no tip, since the label says it.
  const openPr = (
    <Button
      key="pr"
      kind={byPr ? 'soft' : 'secondary'}
      disabled={isOffered || atWork !== undefined || repo?.canPr === false}
      tip={isOffered ? undefined : (atWork ?? (repo?.canPr === false ? NO_PULL_REQUESTS : undefined))}
      onClick={() => land('pr')}
    >
      {isOffered ? 'PR opened' : 'Open pull request'}
    </Button>
  )
  // The two landing buttons sit in an array, hence their keys. An earlier refusal is hidden while
  // a merge runs, so it can't be taken for the result of the new attempt.
  return (
    <section>
      <h3>Branch</h3>
      <div className="card-inline">
        <code data-tip={path}>{branch}</code>
        <span className="muted small">{`from ${base}${setup && ` · ${setup}`}`}</span>
        {review}
      </div>
      <div className="card-inline">
        {byPr ? [openPr, merge] : [merge, openPr]}
        <Button kind="danger" className="card-far" onClick={() => void discard()}>
          Discard
        </Button>
      </div>
      {refusal && !isMerging && (
        <p className="card-refusal" role="alert">
          {refusal}
        </p>
      )}
    </section>
  )
}

const NO_PULL_REQUESTS = 'Pull requests need a remote on GitHub, and the GitHub CLI signed in'

/** For work that was done in the project's own folder. */
export const UndoCard = ({
  card: { id, title, parentId, taskId },
  task,
  office: { worktrees, turns },
  folder = '',
  act,
}: CardScene) => {
  // The engine refuses it while the work goes on.
  if (task && isActiveTask(task.status)) return null
  // A card with its own worktree has Discard instead, a child card's work belongs to its parent's
  // branch, and a card without a task has nothing to undo.
  if (id in worktrees || parentId || !taskId) return null
  // What was done on a branch has landed, or has gone with it.
  const isUndoable = ({ landed, files }: TurnChanges): boolean =>
    !landed && files.some(({ path }) => isBelow(path, folder))
  // Turns that are already undone or changed no files don't count, so they can't block the undo of
  // the rest.
  const own = turns.filter(turn => turn.taskId === taskId && !turn.undone && turn.files.length > 0)
  // All or nothing: one landed turn, or one with no file below the folder, hides the button. The
  // length is checked first because every() is true of an empty list.
  if (!own.length || !own.every(isUndoable)) return null
  const undo = async (): Promise<void> => {
    const question = `Undo “${visibleText(title)}”?`
    // Looks through all of the task's turns and not just own, because a turn that only ran
    // commands changed no files and was filtered out there.
    const text = paragraphs(
      `Every file it changed goes back to how it was, and the card returns to To do. ${LATER_EDITS}`,
      turns.some(turn => turn.taskId === taskId && turn.ranCommands) && COMMANDS_STAY,
    )
    if (await askFirst({ question, text, deed: 'Undo', danger: true })) act({ type: 'card_undo', id })
  }
  return (
    <section>
      <div>
        <Button kind="danger" onClick={() => void undo()}>
          Undo this card
        </Button>
      </div>
      {task?.keptWhy && (
        <p className="card-refusal" role="alert">
          {`Couldn't undo this card: ${visibleText(task.keptWhy)}`}
        </p>
      )}
    </section>
  )
}

export const Checks = ({ card, task, settings, folder, act }: CardScene) => {
  // Stays set when a new run replaces the checks, so output that arrives later shows without
  // another press.
  const [showsOutput, setShowsOutput] = useState(false)
  if (!task) return null
  const { checks } = task
  // Settings that haven't arrived count as having a command, so the hint about a missing one
  // doesn't flash up meanwhile. A command of only spaces counts as none.
  const hasCommand = !settings || settings.checks.command.trim() !== ''
  return (
    <section>
      <h3>Checks</h3>
      <div className="card-inline">
        {checks ? <LastChecks {...checks} /> : <span className="muted">Not run yet.</span>}
        {checks?.output && (
          <Button kind="link" aria-expanded={showsOutput} onClick={() => setShowsOutput(!showsOutput)}>
            {showsOutput ? 'Hide output' : 'Output'}
          </Button>
        )}
        <Button
          className="card-far"
          disabled={checks?.running || !hasCommand}
          tip={hasCommand ? "Run the project's check command on this card's work" : 'No check command yet'}
          onClick={() => act({ type: 'card_checks', id: card.id })}
        >
          Run checks
        </Button>
      </div>
      {showsOutput && checks?.output && <pre className="printed">{checks.output}</pre>}
      {/* The link leads to the open project's settings. */}
      {!hasCommand && folder && (
        <div>
          <Button kind="link" onClick={() => raise('app:project-settings', { section: 'checks' })}>
            No check command. Set one in Project settings → Checks
          </Button>
        </div>
      )}
    </section>
  )
}

/**
 * Running takes precedence over ok, and hides the time. The first attempt is no fix-up, so attempt
 * 3 counts 2 of them, and a first run still going leaves the line empty.
 */
const LastChecks = ({ running, ok, command, at, attempt }: TaskChecks) => (
  <>
    <Chip busy={running} tone={running ? 'info' : ok ? 'ok' : 'danger'}>
      {running ? 'Running…' : ok ? 'Passed' : 'Failed'}
    </Chip>
    <code>{command}</code>
    <span className="muted small">
      {[!running && timeAgo(at), attempt > 1 && `after ${plural(attempt - 1, 'fix-up')}`]
        .filter(Boolean)
        .join(', ')}
    </span>
  </>
)

export const PullRequest = ({ card, task, projectId, office }: CardScene) => {
  const { id, prUrl } = card
  if (!prUrl) return null
  // An address with /pull/42 in it reads "#42". Without a number the optional chain ends in
  // undefined, and the link reads "Open".
  return (
    <section>
      <header>
        <h3>Pull request</h3>
        <WebLink url={prUrl}>{/\/pull\/(\d+)/.exec(prUrl)?.[1]?.replace(/^/, '#') ?? 'Open'}</WebLink>
        {office.worktrees[id]?.pr?.isClosed && <Chip tone="danger">Closed on GitHub</Chip>}
      </header>
      <PrFeedbackPanel projectId={projectId} prRef={prUrl} agentId={task?.agentId} card={card} />
    </section>
  )
}

export const AgentWork = (scene: CardScene) => {
  const { card, task, office, onOpenAgent } = scene
  const team = useKnownTeam()
  // Matters only when the task isn't known here: the card has a task id and has been started, and
  // the team has others in it. While the team is unknown, the choice of an agent shows instead.
  const isElsewhere = card.taskId && !isUnstartedColumn(card.column) && team && hasTeammates(team)
  // An agent that is no longer in the office isn't found, and the task's bare agent id is shown in
  // its place.
  const agent = office.agents.find(({ id }) => id === task?.agentId)
  return (
    <section>
      <h3>Agent work</h3>
      {task ? (
        <div className="card-inline">
          {agent ? <AgentLink agent={agent} size={18} onOpen={onOpenAgent} /> : <span>{task.agentId}</span>}
          <span>{`· ${task.status === 'done' ? `Finished ${timeAgo(task.updatedAt)}` : taskWord(asItStands(task, card, standingsOf(office)))}`}</span>
          <Spent task={task} />
        </div>
      ) : isElsewhere ? (
        <p className="muted">
          {`Its agent is on another computer of the team's, or of your own.${
            card.column === 'doing' ? ' To have it done anew instead, move the card back to To do.' : ''
          }`}
        </p>
      ) : (
        <StartWith {...scene} />
      )}
    </section>
  )
}

/**
 * The cost decides whether anything shows: when money gives nothing for it, the tokens are left
 * out too.
 */
const Spent = ({ task }: { readonly task: Task }) =>
  money(task.costUsd) && (
    <span className="muted small num">{`· ${[money(task.costUsd), tokens(task.tokens)].filter(Boolean).join(', ')}`}</span>
  )

/**
 * The list's value is fixed at empty, so it shows its prompt again after a choice. Orchestrators
 * aren't offered. The cloud button reads the boxes through textOf, so its prompt includes text
 * that hasn't been saved yet.
 */
const StartWith = ({ card, office: { agents }, act, edits, onCloud }: CardScene) => (
  <>
    <div className="card-inline">
      <Select
        acts
        aria-label="Start it with"
        value=""
        options={[
          { value: '', label: 'Start it with…' },
          ...agentChoices(agents.filter(({ orchestrator }) => !orchestrator)),
        ]}
        onChange={agentId => {
          // The prompt is itself an option with an empty value, and choosing it must start nobody.
          if (!agentId) return
          // Has to come before the delegation: the agent's brief is the card's description, and
          // text still in the boxes would otherwise be sent after the work was handed out.
          edits.saveAll()
          act({ type: 'card_delegate', id: card.id, agentId })
        }}
      />
      <span className="muted small">
        The agent gets the description and linked shared scratchpads as its brief.
      </span>
    </div>
    <div>
      <Button
        tip="Opens Terminal with `claude --cloud` and this card as the task. Cloud sessions run on Anthropic's servers against your GitHub repo."
        onClick={() => onCloud(`${edits.textOf('title')}\n\n${edits.textOf('description')}`)}
      >
        Run in Claude cloud <Icon name="arrow-out" size={12} />
      </Button>
    </div>
  </>
)
