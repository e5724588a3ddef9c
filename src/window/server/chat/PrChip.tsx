/*
 * Draws a linked pull request as a chip, at first with the words of the message and, once its
 * summary has come, with number, title, state and checks. The summaries are kept as promises in a
 * module-level map, so that chips for the same address share one request. While the answer is out,
 * or when it fails, the chip is still a link.
 */
import { useEffect, useState } from 'react'
import type { PrSummary } from '../../../shared/channels/github'
import { api } from '../../app/state/api'
import { visibleText } from '../../markdown/visibleText'
import type { Tone } from '../../ui/signs/Chip'
import { Chip } from '../../ui/signs/Chip'
import { ChatRef } from './ChatRef'

type PrChipProps = {
  readonly projectId: string
  /** From a message, so it may be anything. */
  readonly url: string
  readonly label: string
}

/** A pull request that a message links, and how it stands. */
export const PrChip = ({ projectId, url, label }: PrChipProps) => {
  const isWeb = /^https?:\/\//i.test(url)
  // Stands before the early returns because hooks must run in the same order at each draw. An
  // undefined address asks for nothing.
  const summary = useSummary(projectId, isWeb ? url : undefined)
  if (!isWeb) return <ChatRef icon="branch" label={label} tip={label} />
  if (!summary) return <ChatRef icon="branch" label={label} tip={url} href={url} />
  const { number, state, checks } = summary
  const title = visibleText(summary.title)
  const tip = checks === 'none' ? `${title} (${state})` : `${title} (${state}, checks ${checks})`
  return (
    <ChatRef icon="branch" label={`#${number} ${title}`} tip={tip} href={url}>
      <Chip plain tone={STATE_TONES[state]}>
        {state}
      </Chip>
      {checks !== 'none' && (
        <Chip plain tone={CHECKS[checks].tone} icon={CHECKS[checks].icon}>
          <span className="spoken">checks {checks}</span>
        </Chip>
      )}
    </ChatRef>
  )
}

const STATE_TONES: Readonly<Record<PrSummary['state'], Tone | undefined>> = {
  open: 'ok',
  draft: undefined,
  merged: 'merged',
  closed: 'danger',
}

const CHECKS = {
  pass: { tone: 'ok', icon: 'check' },
  fail: { tone: 'danger', icon: 'close' },
  pending: { tone: 'warn', icon: 'clock' },
} as const

/** Each pull request is asked for once; one that failed, again by the next that shows it. */
const summaries = new Map<string, Promise<PrSummary>>()

const summaryOf = (projectId: string, url: string): Promise<PrSummary> => {
  const known = summaries.get(url)
  if (known) return known
  const asked = api.prSummary(projectId, url)
  // Stored before it settles, so a second chip drawn meanwhile waits for the same request.
  summaries.set(url, asked)
  // This branch only clears the entry. `asked` itself still rejects, and the caller has to handle
  // that.
  asked.catch(() => summaries.delete(url))
  return asked
}

const useSummary = (projectId: string, url: string | undefined): PrSummary | undefined => {
  const [found, setFound] = useState<{ readonly url: string; readonly summary: PrSummary }>()
  useEffect(() => {
    if (!url) return
    summaryOf(projectId, url).then(
      summary => setFound({ url, summary }),
      () => undefined, // The link works without.
    )
  }, [projectId, url])
  // After the address changes, `found` still holds the summary of the old one. The comparison
  // keeps it from showing under the new link.
  return found && found.url === url ? found.summary : undefined
}
