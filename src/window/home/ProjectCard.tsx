/*
 * Draws one project of the home as a card, with its name, folder, pin and menu on top and below
 * them the figures of its summary, or placeholders while there is none. It fetches and stores
 * nothing: the summary comes ready-made, and presses go back through callbacks. The card is
 * memoized, which pays off only while the parent hands over the same summary and the same
 * callbacks.
 */
import { memo } from 'react'
import type { Project } from '../../shared/app/projects'
import type { Timestamp } from '../../shared/basics/timestamp'
import { dollars } from '../../shared/basics/dollars'
import { Avatar } from '../agents/Avatar'
import { ProjectBadge } from '../projects/ProjectBadge'
import { Button } from '../ui/buttons/Button'
import { classes } from '../ui/classes'
import { Count } from '../ui/signs/Count'
import { Status } from '../ui/signs/Dot'
import { SkeletonLine } from '../ui/signs/Loading'
import { tildify, timeAgo } from '../ui/format'
import { useNow } from '../ui/useNow'
import { CardName, OpeningCard } from './OpeningCard'
import { ProjectActions } from './ProjectActions'
import type { ProjectSummary } from './summary'

type ProjectCardProps = {
  readonly project: Project
  /** Nothing while the project is still to come. */
  readonly summary: ProjectSummary | undefined
  /**
   * Takes the id instead of being bound to one project, so that one function can serve all cards.
   * A new closure for each card would defeat the memo.
   */
  readonly onOpen: (projectId: string) => void
  readonly onPin: (projectId: string, pinned: boolean) => void
  readonly onSettings: (project: Project) => void
}

/**
 * Seven agents show as five avatars and +2; exactly five show without a count.
 */
const MOST_AVATARS = 5

/** One project on the home. */
export const ProjectCard = memo(({ project, summary, onOpen, onPin, onSettings }: ProjectCardProps) => {
  // A project without a pinned field counts as not pinned, so the first press on its pin asks for
  // true.
  const { id, name, folder, pinned = false } = project
  return (
    <OpeningCard
      className={classes('project-card', summary && summary.needsYou > 0 && 'project-needs')}
      onOpen={() => onOpen(id)}
    >
      <header className="project-top">
        <ProjectBadge name={name} size={36} />
        <div className="project-name">
          <CardName name={name} onOpen={() => onOpen(id)} />
          <p className="clip">{tildify(folder)}</p>
        </div>
        <Button
          size="small"
          icon={pinned ? 'pinned' : 'pin'}
          label={pinned ? 'Unpin from the tab bar' : 'Pin to the tab bar'}
          className="project-pin"
          aria-pressed={pinned}
          onClick={() => onPin(id, !pinned)}
        />
        <ProjectActions {...{ project, onSettings }} />
      </header>
      {summary ? <Figures {...summary} /> : <ToCome />}
    </OpeningCard>
  )
})

/**
 * The whole summary is passed on to Now, which picks its own fields from it.
 */
const Figures = (summary: ProjectSummary) => {
  const { agents, done, lastActive, cost } = summary
  return (
    <>
      <div className="project-team">
        {agents.slice(0, MOST_AVATARS).map(agent => (
          <span key={agent.id} data-tip={agent.name}>
            <Avatar agent={agent} size={22} />
          </span>
        ))}
        {agents.length > MOST_AVATARS && <Count>{`+${agents.length - MOST_AVATARS}`}</Count>}
      </div>
      <Now {...summary} />
      <footer className="project-foot num">
        <span>
          {done} done · <LastActive at={lastActive} />
        </span>
        <span data-tip="Everything this project's team has spent since its costs were last reset">
          {dollars(cost)} total
        </span>
      </footer>
    </>
  )
}

/**
 * Has the same three blocks and class names as Figures, which takes its place once the summary is
 * there. The placeholder lines hold no words, so the spoken span says that something is loading.
 */
const ToCome = () => (
  <>
    <div className="project-team">
      <SkeletonLine width="40%" />
    </div>
    <p className="project-now">
      <SkeletonLine width="25%" />
    </p>
    <footer className="project-foot">
      <span className="spoken">Loading</span>
      <SkeletonLine width="60%" />
    </footer>
  </>
)

/**
 * The counts show independently, so needsYou 1 and working 2 give both "1 need you" and "2
 * working". What the project waits for shows only while nobody works. Idle needs all four to be
 * empty, so the line is never blank.
 */
const Now = ({ needsYou, working, running, waitsFor }: ProjectSummary) => (
  <p className="project-now num">
    {needsYou > 0 && <Status tone="needs">{needsYou} need you</Status>}
    {working > 0 && <Status tone="busy">{working} working</Status>}
    {running > 0 && <span className="muted">{running} running</span>}
    {waitsFor && !working && (
      <span className="muted clip" data-tip={waitsFor}>
        {waitsFor}
      </span>
    )}
    {!needsYou && !working && !running && !waitsFor && <Status tone="free">Idle</Status>}
  </p>
)

/**
 * A component of its own, so that an update from useNow redraws this text and not the avatars and
 * figures around it.
 */
const LastActive = ({ at }: { readonly at: Timestamp | undefined }) => {
  const now = useNow()
  return at ? timeAgo(at, now) : 'No activity yet'
}
