import type { ReactNode } from 'react'
import type { Bridge } from '../../../bridge'
import type { Project } from '../../../shared/app/projects'
import { sum } from '../../../shared/basics/lists'
import { MINUTE } from '../../../shared/basics/durations'
import { BUSINESS_KINDS, MANAGER } from '../../../shared/focused/firstRun'
import type { AppState } from '../../app/officeState'
import { Button } from '../../ui/Button'
import { Dot } from '../../ui/Dot'
import { useNow } from '../../ui/useNow'
import { CardName, OpeningCard } from '../OpeningCard'
import { BusinessCard } from './BusinessCard'
import { businessSummary, greeting, summaryLine } from './businessSummary'
import './Businesses.css'

type BusinessesProps = {
  /** In the order in which they show. */
  readonly projects: readonly Project[]
  readonly offices: AppState['offices']
  /** The owner's name; "me" while it isn't known. */
  readonly me: string | undefined
  readonly act: Bridge['act']
  readonly onOpen: (projectId: string) => void
  /** Opens a business where one thing that needs the owner shows. */
  readonly onOpenNeed: (projectId: string, needId: string) => void
  readonly onNew: (kind?: string) => void
  readonly onSettings: (project: Project) => void
  /** At the top right. */
  readonly corner: ReactNode
}

/** The Focused view's home: every business with what matters in it now. */
export const Businesses = ({ projects, offices, me, corner, onNew, ...business }: BusinessesProps) => {
  const now = useNow(MINUTE)
  const summaries = projects.map(project => ({ project, summary: businessSummary(offices[project.id], now) }))
  const needs = sum(summaries.map(({ summary }) => summary.needs.length))
  const [firstName] = me && me !== 'me' ? me.trim().split(/\s+/) : []
  return (
    <>
      <header className="businesses-head">
        <div>
          <h2>Your businesses</h2>
          <h1>{[greeting(new Date(now).getHours()), firstName].filter(Boolean).join(', ')}</h1>
          <p>
            {needs > 0 && <Dot tone="needs" />}
            {summaryLine(summaries.map(({ summary }) => summary))}
          </p>
        </div>
        {corner}
      </header>
      <div className="businesses">
        {summaries.map(({ project, summary }) => (
          <BusinessCard
            key={project.id}
            {...{ project, summary }}
            alone={projects.length === 1}
            {...business}
          />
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
    </>
  )
}

const KIND_ICON = ['shop', 'briefcase', 'bulb'] as const
