/*
 * Renders the home screen: a greeting, a line of totals and a card for each project. Every project
 * is paired with a summary worked out from its office, and both the heading and the cards draw on
 * those same pairs. A pair without a summary stands for a business still to come, and the heading
 * shows a skeleton line while there is one. The handlers in the props pass through untouched to
 * the memoized list of cards, so a new time or name can redraw the heading without redrawing the
 * list.
 */
import type { ReactNode } from 'react'
import { memo } from 'react'
import type { Bridge } from '../../../bridge'
import type { Project } from '../../../shared/app/projects'
import { sum } from '../../../shared/basics/lists'
import { sameValue } from '../../../shared/basics/sameValue'
import { MINUTE } from '../../../shared/basics/durations'
import { BUSINESS_KINDS, MANAGER } from '../../../shared/focused/firstRun'
import type { AppState } from '../../app/state/officeState'
import { useSame } from '../../app/state/stable'
import { Button } from '../../ui/buttons/Button'
import { Dot } from '../../ui/signs/Dot'
import { SkeletonLine } from '../../ui/signs/Loading'
import { useNow } from '../../ui/useNow'
import { CardName, OpeningCard } from '../OpeningCard'
import { BusinessCard } from './BusinessCard'
import type { BusinessSummary } from './businessSummary'
import { businessSummary, greeting, summaryLine } from './businessSummary'
import './Businesses.css'

type BusinessesProps = {
  /** In the order in which they show. */
  readonly projects: readonly Project[]
  readonly offices: AppState['offices']
  /** Some businesses are still to come. */
  readonly isPart: boolean
  /** The owner's name, once it is known. */
  readonly me: string | undefined
  readonly act: Bridge['act']
  readonly onOpen: (projectId: string) => void
  /** Opens a business where one thing that needs the owner shows, or its manager's plan. */
  readonly onOpenNeed: (projectId: string, needId?: string) => void
  readonly onNew: (kind?: string) => void
  readonly onSettings: (project: Project) => void
  /** At the top right. */
  readonly corner: ReactNode
}

/** The Focused view's home: every business with what matters in it now. */
export const Businesses = (props: BusinessesProps) => {
  const { projects, offices, isPart, me, corner, ...business } = props
  const now = useNow(MINUTE)
  // The map makes a new array on each render, and memo compares props by identity. Without useSame
  // and its comparison by value, Cards would be drawn again each time this component is.
  const cards = useSame(
    projects.map(project => {
      const office = offices[project.id]
      // A missing office means "still loading" only while isPart holds. Once it doesn't, the same
      // gap yields the empty summary, so the skeleton can't stay forever.
      return { project, summary: office || !isPart ? businessSummary(office, now) : undefined }
    }),
    sameValue,
  )
  const summaries = cards.flatMap(({ summary }) => summary ?? [])
  const needs = sum(summaries.map(({ waiting }) => waiting))
  // "Ada Lovelace" gives "Ada". An unknown name gives undefined and a blank one an empty string;
  // the filter in the heading drops both, along with the comma.
  const [firstName] = me?.trim().split(/\s+/) ?? []
  return (
    <>
      <header className="businesses-head">
        <div>
          <h2>Your businesses</h2>
          <h1>{[greeting(new Date(now).getHours()), firstName].filter(Boolean).join(', ')}</h1>
          {summaries.length < cards.length ? (
            <p>
              <span className="spoken">Loading</span>
              <SkeletonLine width="160px" />
            </p>
          ) : (
            <p>
              {needs > 0 && <Dot tone="needs" />}
              {summaryLine(summaries)}
            </p>
          )}
        </div>
        {corner}
      </header>
      <Cards cards={cards} {...business} />
    </>
  )
}

type CardsProps = Omit<BusinessesProps, 'projects' | 'offices' | 'isPart' | 'me' | 'corner'> & {
  readonly cards: readonly { readonly project: Project; readonly summary: BusinessSummary | undefined }[]
}

/** Most events of an office change nothing here. */
const Cards = memo(({ cards, onNew, ...business }: CardsProps) => (
  <div className="businesses">
    {cards.map(({ project, summary }) => (
      <BusinessCard key={project.id} {...{ project, summary }} alone={cards.length === 1} {...business} />
    ))}
    <OpeningCard className="business-new" onOpen={() => onNew()}>
      <CardName name="Start another business" onOpen={() => onNew()} />
      <p className="muted">{MANAGER.name} sets up a team in about two minutes.</p>
      {BUSINESS_KINDS.map((kind, at) => (
        <Button key={kind} icon={KIND_ICON[at]} onClick={() => onNew(kind)}>
          {kind}
        </Button>
      ))}
    </OpeningCard>
  </div>
))

/**
 * Matched to BUSINESS_KINDS by position, so both lists must keep the same order and length.
 */
const KIND_ICON = ['shop', 'briefcase', 'bulb'] as const
