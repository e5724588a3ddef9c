/*
 * Works out which files a card touches and draws them as chips, with one more chip for the scope.
 * The card's checkout gives the folder, and `touches` turns card, task and turns into the chips. A
 * second set of checks decides whether a chip can be clicked, and whether that leads to the review
 * of the card's own changes or to the project's diff.
 */
import { useContext } from 'react'
import type { BoardCard } from '../../shared/board/board'
import { changesElsewhere } from '../../shared/board/workReport'
import { hasMerged } from '../../shared/landing/outcome'
import { findTask } from '../../shared/tasks/taskStates'
import type { OfficeState } from '../app/state/officeState'
import { tasksById } from '../app/state/taskList'
import { visibleText } from '../markdown/visibleText'
import { FileLinkContext } from '../code/files/fileLinks'
import { changesOf, checkoutOf } from '../code/review/cardChanges'
import { Chip } from '../ui/signs/Chip'
import { classes } from '../ui/classes'
import type { TouchChip } from './touches'
import { SCOPE_LABEL, touches } from './touches'
import './TouchesLine.css'

/** How many files show before the rest is only counted. */
const SHOWN = 4

type TouchesLineProps = {
  readonly card?: BoardCard
  readonly office: Pick<OfficeState, 'tasks' | 'turns' | 'worktrees'>
  /** The project's own. */
  readonly folder: string | undefined
  /** Nearer to what stands above it, for the board's tiles. */
  readonly compact?: boolean
}

/** The files a card plans to change, or has changed, and where the change ends up. */
export const TouchesLine = ({
  card,
  office,
  folder: projectFolder = '',
  compact = false,
}: TouchesLineProps) => {
  // Stands before the early returns because React needs the same hooks on every render.
  const { openDiff, review } = useContext(FileLinkContext)
  if (!card) return null
  // The card's own checkout goes before the project's folder, since its files are changed there
  // and their paths are shown relative to this folder.
  const folder = checkoutOf(card, office.worktrees)?.path ?? projectFolder
  const task = findTask(tasksById(office.tasks), card.taskId)
  const value = touches(card, task, office.turns, folder)
  if (!value) return null

  const { chips, changed, scope } = value
  // With six files, four show as chips and the last reads "+2", with the two paths in its tip.
  const rest = chips.slice(SHOWN)
  const source = changesOf(card, office.worktrees)
  // A card with its own source opens in `review`, if the context has one, and never falls back to
  // `openDiff`. The wrapper drops the `staged` argument, which `review` isn't given.
  const open = source ? review && ((path: string) => review(source, path)) : openDiff
  // What was merged by hand isn't among the project's own changes.
  const opens = changed && (source || !(hasMerged(card) || changesElsewhere(card, task)))
  return (
    <div className={classes('touches', compact && 'touches-compact')}>
      {chips.length > 0 && <span className="muted">{changed ? 'Changed' : 'Touches'}</span>}
      {chips.slice(0, SHOWN).map(chip => (
        <FileChip key={chip.path} chip={chip} onOpen={opens ? open : undefined} />
      ))}
      {rest.length > 0 && <Chip data-tip={rest.map(({ path }) => path).join('\n')}>{`+${rest.length}`}</Chip>}
      {scope && (
        <Chip tone={SCOPE_TONE[scope]} data-tip={SCOPE_LABEL[scope]}>
          {SCOPE_LABEL[scope]}
        </Chip>
      )}
    </div>
  )
}

/**
 * `project` has no tone of its own, so its chip keeps the default look.
 */
const SCOPE_TONE = { app: 'warn', project: undefined, website: 'info' } as const

type FileChipProps = {
  readonly chip: TouchChip
  /**
   * When absent, the chip can't be clicked and its tip is the path alone.
   */
  readonly onOpen?: (path: string, staged: boolean) => void
}

const FileChip = ({ chip: { label, path, isArea }, onOpen }: FileChipProps) => (
  <Chip
    icon={isArea ? 'folder' : 'file'}
    data-tip={onOpen ? `${path}\nOpen the diff` : path}
    onClick={
      onOpen &&
      (click => {
        // Keeps the click from also reaching whatever the line sits in, such as a tile that reacts
        // to clicks.
        click.stopPropagation()
        onOpen(path, false)
      })
    }
  >
    {visibleText(label)}
  </Chip>
)
