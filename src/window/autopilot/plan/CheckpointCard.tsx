/*
 * Shows the result of a stopped run as a status region: a heading with the spending, then each
 * card with its cost, outcome and files. The figures come from the checkpoint itself, while the
 * run and the usage setting from the office shape the heading and whether a cap is named. Extra
 * paragraphs appear once the checkpoint is undone or while the person adjusts the plan. The dev
 * server's address is fetched apart from all this by useDevUrl, so the Preview link can come and
 * go while the rest stays.
 */
import { useEffect, useState } from 'react'
import { plural } from '../../../shared/basics/words'
import { lastPart } from '../../../shared/board/touches'
import type { CheckpointResult } from '../../../shared/planning/autopilot'
import { checkpointHeading, spentOf } from '../../../shared/planning/runLines'
import { money } from '../../../shared/planning/runWords'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { classes } from '../../ui/classes'
import { Icon } from '../../ui/signs/Icon'
import { CardName } from '../CardName'
import './CheckpointCard.css'

type CheckpointCardProps = {
  readonly checkpoint: CheckpointResult
  readonly office: OfficeState
  readonly projectId: string
  /**
   * Only brings up the hint at the bottom; the ticking itself is done in the phases.
   */
  readonly adjusting: boolean
  readonly onOpenCard: (cardId: string) => void
  /**
   * Undefined leaves out the Preview link even while the dev server runs.
   */
  readonly onPreview: ((url: string) => void) | undefined
}

/** What the run has stopped to show: each card's outcome, files and cost. */
export const CheckpointCard = ({
  checkpoint,
  office: { autopilot: run, unlimitedUsage },
  projectId,
  adjusting,
  onOpenCard,
  onPreview,
}: CheckpointCardProps) => {
  // A set undone changes the icon, the section's class and the closing paragraph, but the cards
  // stay listed with their outcomes.
  const { title, cards, spentUsd, capUsd, undone } = checkpoint
  const url = useDevUrl(projectId)
  return (
    <section
      className={classes('checkpoint card', undone && 'checkpoint-undone')}
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- an output element may hold no list
      role="status"
      aria-label="Checkpoint"
    >
      <header>
        <Icon name={undone ? 'undo' : 'done'} size={16} />
        <h2 className="clip" data-tip={visibleText(title)}>
          {visibleText(checkpointHeading(checkpoint, run))}
        </h2>
        <span className="muted num push">
          Spent {spentOf(spentUsd, 'of', unlimitedUsage ? undefined : capUsd)}
        </span>
        {url && onPreview && (
          <Button kind="link" onClick={() => onPreview(url)}>
            Preview
          </Button>
        )}
      </header>
      <ul>
        {cards.map(card => (
          <li key={card.cardId}>
            <p className="checkpoint-line">
              <CardName {...{ card, onOpenCard }} />
              <span className="muted num push">{money(card.costUsd)}</span>
            </p>
            <p className="checkpoint-outcome">{visibleText(card.outcome)}</p>
            {card.files.length > 0 && <Files paths={card.files.map(path => visibleText(path))} />}
          </li>
        ))}
      </ul>
      {undone && (
        <p>
          Undone: {plural(undone.files, 'file')} back as they were, and the cards are in To do. Continue runs
          them again unless you uncheck them in Adjust.{undone.note && ` ${visibleText(undone.note)}`}
        </p>
      )}
      {adjusting && (
        <p className="muted">
          Uncheck cards or phases to leave them out, or open a card to edit its brief. Continue goes on with
          the plan as it is.
        </p>
      )}
    </section>
  )
}

/**
 * With 8 files, 6 chips are shown and then "+2 more"; with exactly 6 there is no such rest.
 */
const MOST_FILES = 6

/**
 * The whole path is the key and the chip shows only its shortened form, so two files that shorten
 * to the same word still count as two. The tip lists all the paths, one to a line, including those
 * cut off.
 */
const Files = ({ paths }: { readonly paths: readonly string[] }) => (
  <p className="checkpoint-files" data-tip={paths.join('\n')}>
    {paths.slice(0, MOST_FILES).map(path => (
      <Chip key={path} small>
        {lastPart(path)}
      </Chip>
    ))}
    {paths.length > MOST_FILES && <span className="muted small">+{paths.length - MOST_FILES} more</span>}
  </p>
)

/** Where the project's dev server serves, while it runs. */
const useDevUrl = (projectId: string): string | undefined => {
  // Stays undefined until the first answer arrives, and goes back to undefined when the server is
  // reported as stopped.
  const [url, setUrl] = useState<string>()
  useEffect(() => {
    const read = (): void =>
      void api.devStatus(projectId).then(
        status => setUrl(status.running ? status.url : undefined),
        // Preview is only a shortcut: what was last known will do.
        () => undefined,
      )
    // This first read covers a server that was already running when the card appeared; the
    // subscription below then reads again on changes to this project only.
    read()
    // What onDevChanged returns becomes the effect's cleanup, which React calls on unmount and
    // before subscribing again for another projectId. It must therefore stay the returned value.
    return api.onDevChanged(id => id === projectId && read())
  }, [projectId])
  return url
}
