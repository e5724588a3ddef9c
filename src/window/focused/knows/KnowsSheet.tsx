/*
 * Shows one dialog with what a hire, a team or the whole business knows. A target raised with
 * `openKnows` lands in the sheet's state, and its kind picks which fields of `office` are read and
 * which parts are drawn. The state keeps the target and not the data, so an open sheet follows
 * `office` as it changes. Edits leave through `act` as office actions, and only the text for a
 * team reports back whether it is still unsaved. That flag goes to `useTyped`, which returns the
 * one way to close.
 */
import type { ReactNode } from 'react'
import { useState } from 'react'
import { isCutForAgents } from '../../../shared/agents/context'
import { nameWithRole } from '../../../shared/agents/roleOf'
import type { OfficeAction } from '../../../shared/channels/actions'
import { managerName } from '../../../shared/focused/plainWords'
import { raise, useAppEvent } from '../../app/appEvents'
import { useTyped } from '../../app/places/useTyped'
import type { OfficeState } from '../../app/state/officeState'
import { Markdown } from '../../markdown/Markdown'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Dialog } from '../../ui/overlays/Dialog'
import { KnowsPart, Learned, TeamKnows, Told } from './knowsParts'

/**
 * Only a hire or a team has an `id`, so `kind` must be checked for 'business' before `id` can be
 * read.
 */
export type KnowsTarget =
  { readonly kind: 'hire' | 'team'; readonly id: string } | { readonly kind: 'business' }

export const openKnows = (target: KnowsTarget): void => raise('app:knows', target)

type KnowsSheetProps = {
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  /** Its name. */
  readonly business: string
  readonly onOpenDoc: (id: string) => void
}

/** What a hire, a team or the whole business knows. It stands once in the window, and `openKnows` shows it. */
export const KnowsSheet = ({ office, act, business, onOpenDoc }: KnowsSheetProps) => {
  const [target, setTarget] = useState<KnowsTarget>()
  useAppEvent('app:knows', setTarget)
  // Set by `TeamKnows` alone, which also sets it back to false when it goes away.
  const [isTyped, setTyped] = useState(false)
  // Clearing the target is what hides the sheet. Every way out goes through `close`, so that the
  // unsaved flag is taken into account; calling `setTarget` directly would skip that.
  const close = useTyped(isTyped, () => setTarget(undefined))
  if (!target) return null
  const { agents, areas, notes, businessFacts = '', businessLessons } = office
  const manager = managerName(agents)
  // The title is also the key: moving from one name to another mounts a fresh dialog, so a lesson
  // box left open in the first doesn't carry over.
  const sheet = (title: string, parts: ReactNode, text?: string) => (
    <Dialog key={title} {...{ title, text }} width={600} className="knows" onClose={close}>
      {parts}
    </Dialog>
  )

  if (target.kind === 'business') {
    return sheet(
      `What ${manager} knows about ${business}`,
      <>
        <KnowsPart title="Business facts" empty="Nothing written down yet.">
          {businessFacts.trim() && <Markdown text={businessFacts} />}
          {isCutForAgents(businessFacts, 'project') && (
            <p className="muted small">
              This is more than your team is told: they don't hear the last of it. Ask {manager} to shorten
              it.
            </p>
          )}
        </KnowsPart>
        <Learned
          lessons={businessLessons}
          act={act}
          empty="Nothing yet. Lessons for everyone show up here."
        />
      </>,
    )
  }

  if (target.kind === 'team') {
    const area = areas?.find(({ id }) => id === target.id)
    // A team that is no longer in `areas` draws nothing, though the target stays set.
    if (!area) return null
    return sheet(
      `What the ${visibleText(area.name)} team knows`,
      <>
        <TeamKnows key={area.id} areaId={area.id} knows={area.knows ?? ''} act={act} onTyped={setTyped} />
        <Learned
          lessons={area.lessons}
          act={act}
          empty="Nothing yet. Lessons for the whole team show up here."
        />
      </>,
    )
  }

  const hire = agents.find(({ id }) => id === target.id)
  if (!hire) return null
  const { name, start, lessons } = hire
  // A hire without a start has no `packId`, so no note matches and the part shows its empty line.
  const pack = notes.find(({ id }) => id === start?.packId)
  // This only picks the words shown when no starting answer exists: an owner who has answered on
  // one of the hire's cards is pointed to the job's page.
  const hasAnswered = office.board.some(({ assignee, ownerAnswers }) => assignee === hire.id && ownerAnswers)
  return sheet(
    `What ${name} knows`,
    <>
      <KnowsPart title="Starter pack" empty="No starter pack.">
        {pack && (
          <Button
            kind="link"
            onClick={() => {
              close()
              onOpenDoc(pack.id)
            }}
          >
            {visibleText(pack.title || 'Starter pack')}
          </Button>
        )}
      </KnowsPart>
      <Told
        items={start?.items}
        {...{ manager }}
        edit={{ agentId: hire.id, act }}
        empty={hasAnswered ? 'Your answers about a job stand on its page.' : 'Nothing yet.'}
      />
      <Learned
        {...{ lessons, act }}
        empty={`Nothing yet. When you send ${name}'s work back or tell them how you like things, it's noted here.`}
      />
    </>,
    visibleText(nameWithRole(hire)),
  )
}
