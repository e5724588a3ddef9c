import { useState } from 'react'
import type { OfficeAction } from '../../shared/channels/actions'
import type { TrackerIssue } from '../../shared/channels/github'
import { plural } from '../../shared/basics/words'
import { api } from '../app/api'
import { useAnswer } from '../app/useAnswer'
import { Button } from '../ui/Button'
import { Checkbox } from '../ui/Checkbox'
import { Chip } from '../ui/Chip'
import { Dialog } from '../ui/Dialog'
import { SegmentedControl } from '../ui/SegmentedControl'
import './IssuesDialog.css'

type IssuesDialogProps = {
  readonly projectId: string
  readonly act: (action: OfficeAction) => void
  /** The addresses of the issues that have a card already. */
  readonly known: readonly string[]
  readonly onClose: () => void
}

const SOURCES = {
  github: (projectId: string) => api.githubIssues(projectId),
  linear: () => api.linearIssues(),
} as const

type Source = keyof typeof SOURCES

/** Turns open issues into cards. */
export const IssuesDialog = (props: IssuesDialogProps) => {
  const [source, setSource] = useState<Source>('github')
  return <Issues key={source} {...props} {...{ source }} onSource={setSource} />
}

type IssuesProps = IssuesDialogProps & {
  readonly source: Source
  readonly onSource: (source: Source) => void
}

const Issues = ({ projectId, act, known, onClose, source, onSource }: IssuesProps) => {
  const { value, error } = useAnswer(SOURCES[source], projectId)
  const [picked, setPicked] = useState<ReadonlySet<string>>(new Set())
  const offered = value?.filter(({ url }) => !known.includes(url))
  const chosen = offered?.filter(({ url }) => picked.has(url)) ?? []
  const add = (): void => {
    for (const issue of chosen) {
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
          <Button onClick={onClose}>Cancel</Button>
          <Button kind="primary" disabled={!chosen.length} onClick={add}>
            {chosen.length ? `Add ${plural(chosen.length, 'card')}` : 'Add cards'}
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
        onChange={onSource}
      />
      <div className="issues-list">
        {error !== undefined && <p className="issues-error">{error}</p>}
        {error === undefined && !offered && <p>Loading…</p>}
        {offered?.length === 0 && <p>No open issues that aren't on the board already.</p>}
        {offered?.map(issue => (
          <Checkbox
            key={issue.url}
            checked={picked.has(issue.url)}
            onChange={isOn => setPicked(withUrl(picked, issue.url, isOn))}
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
      </div>
    </Dialog>
  )
}

const nameOf = ({ key, number }: TrackerIssue): string => key ?? `#${number}`

const withUrl = (picked: ReadonlySet<string>, url: string, isOn: boolean): ReadonlySet<string> => {
  const next = new Set(picked)
  if (isOn) next.add(url)
  else next.delete(url)
  return next
}
