/*
 * Lets someone pick open issues from GitHub or Linear and saves each one as a card. The dialog
 * holds the source and the picks, while IssueList fetches, hides issues that have a card and
 * reports picks upward. Nothing is saved until Add is pressed, which sends one action per issue
 * and closes. Changing the source remounts the list through its key and empties the picks.
 */
import { useCallback, useRef, useState } from 'react'
import type { OfficeAction } from '../../shared/channels/actions'
import type { TrackerIssue } from '../../shared/channels/github'
import { plural } from '../../shared/basics/words'
import { api } from '../app/state/api'
import { useAnswer } from '../app/state/useAnswer'
import { Button } from '../ui/buttons/Button'
import { Checkbox } from '../ui/fields/Checkbox'
import { Chip } from '../ui/signs/Chip'
import { Dialog } from '../ui/overlays/Dialog'
import { SegmentedControl } from '../ui/fields/SegmentedControl'
import './IssuesDialog.css'

type IssuesDialogProps = {
  readonly projectId: string
  readonly act: (action: OfficeAction) => void
  /** The addresses of the issues that have a card already. */
  readonly known: readonly string[]
  readonly onClose: () => void
}

/**
 * Both take the same arguments, so the list can call either by its key. Linear's issues are not
 * asked for by project, so that one ignores the id.
 */
const SOURCES = {
  github: (projectId: string, most: number) => api.githubIssues(projectId, most),
  linear: (_: string, most: number) => api.linearIssues(most),
} as const

/** How many issues are asked for at first, and how many more each time. */
const SOME = 100

type Source = keyof typeof SOURCES

/** Turns open issues into cards. */
export const IssuesDialog = ({ projectId, act, known, onClose }: IssuesDialogProps) => {
  const [source, setSource] = useState<Source>('github')
  const [picked, setPicked] = useState<readonly TrackerIssue[]>([])
  const add = (): void => {
    // Cards are saved in the order of the picks, which is the list's order. The issue's address
    // goes along as issueUrl.
    for (const issue of picked) {
      const { title, body: description, url: issueUrl } = issue
      act({
        type: 'card_save',
        card: { title: `${nameOf(issue)} ${title}`, description, column: 'todo', issueUrl },
      })
    }
    onClose()
  }
  return (
    <Dialog
      title="Import issues"
      text={`Open issues become cards in To do, linked back to the issue.${source === 'linear' ? ' Connect Linear in Settings → Integrations.' : ''}`}
      width={560}
      onClose={onClose}
      foot={
        <>
          <Button kind="quiet" onClick={onClose}>
            Cancel
          </Button>
          <Button kind="primary" disabled={!picked.length} onClick={add}>
            {picked.length ? `Add ${plural(picked.length, 'card')}` : 'Add cards'}
          </Button>
        </>
      }
    >
      <SegmentedControl
        label="Where the issues are"
        value={source}
        options={[
          { value: 'github', label: 'GitHub' },
          { value: 'linear', label: 'Linear' },
        ]}
        onChange={next => {
          setSource(next)
          // The picks belong to the list that goes away. Left in place, they would be added
          // without being seen.
          setPicked([])
        }}
      />
      <IssueList key={source} {...{ projectId, source, known, picked }} onPick={setPicked} />
    </Dialog>
  )
}

type IssueListProps = Pick<IssuesDialogProps, 'projectId' | 'known'> & {
  readonly source: Source
  /** In the list's order. */
  readonly picked: readonly TrackerIssue[]
  readonly onPick: (picked: readonly TrackerIssue[]) => void
}

/** Each source gets a list of its own, so that no late answer shows under the other's name. */
const IssueList = ({ projectId, source, known, picked, onPick }: IssueListProps) => {
  const [most, setMost] = useState(SOME)
  // Lets request read the newest count while its identity changes with the source alone.
  const asked = useRef(most)
  // What is there stays while more is fetched.
  const request = useCallback(
    async (id: string) => ({ most: asked.current, issues: await SOURCES[source](id, asked.current) }),
    [source],
  )
  // Each answer carries the count it was asked with. After a press on Show more, most is 200 while
  // value.most is still 100, and that difference keeps the button busy until the longer answer is
  // in.
  const { value, error } = useAnswer(request, projectId, String(most))
  // Stays undefined until there is an answer, which sets loading apart from an empty list.
  const offered = value?.issues.filter(({ url }) => !known.includes(url))
  // Counted before the known issues are taken out. With 100 asked for, 100 received and 30 on the
  // board, 70 are offered, yet there may be more to fetch. If 200 are asked for and 140 come, the
  // list is complete.
  const isCut = value !== undefined && value.issues.length >= value.most
  const showMore = (): void => {
    // The ref is set before the state, so the request that follows the new render already asks for
    // the larger number.
    asked.current = most + SOME
    setMost(asked.current)
  }
  return (
    <div className="issues-list">
      {error !== undefined && (
        <p className="issues-error">
          {error.split('`').map((text, at) => (at % 2 ? <code key={text}>{text}</code> : text))}
        </p>
      )}
      {error === undefined && !offered && <p>Loading…</p>}
      {offered?.length === 0 && !isCut && <p>No open issues that aren't on the board already.</p>}
      {offered?.map(issue => (
        <Checkbox
          key={issue.url}
          checked={picked.includes(issue)}
          onChange={isOn => onPick(offered.filter(each => (each === issue ? isOn : picked.includes(each))))}
        >
          <span className="muted num">{nameOf(issue)}</span>
          <span className="clip" data-tip={issue.title}>
            {issue.title}
          </span>
          {issue.labels.slice(0, 2).map(label => (
            <Chip key={label} small>
              {label}
            </Chip>
          ))}
        </Checkbox>
      ))}
      {isCut && (
        <p>
          {`${offered?.length ? 'These are' : 'On the board already:'} the newest ${value.most} open issues. `}
          <Button kind="link" busy={most > value.most} onClick={showMore}>
            Show more
          </Button>
        </p>
      )}
    </div>
  )
}

/**
 * Gives the tracker's own key where there is one, otherwise the number: an issue without a key and
 * with number 7 becomes "#7". The card's title starts with this too.
 */
const nameOf = ({ key, number }: TrackerIssue): string => key ?? `#${number}`
