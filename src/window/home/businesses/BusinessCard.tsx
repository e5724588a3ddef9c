/*
 * Draws one business on the home: a header with its name and staff, then lines on how it stands,
 * and its teams when it is the only one. The summary settles which lines there are and in what
 * order; here the kind of a line decides how it looks and where a press leads. Plain lines leave
 * the press to the card, which opens the business. Lines that need the owner are buttons of their
 * own, which the card ignores, so one press never does both.
 */
import { memo } from 'react'
import type { Bridge } from '../../../bridge'
import type { Project } from '../../../shared/app/projects'
import { dotted, plural, quoted } from '../../../shared/basics/words'
import { MANAGER } from '../../../shared/focused/firstRun'
import { Avatar } from '../../agents/Avatar'
import { StuckLine } from '../../focused/jobs/StuckStory'
import type { StatusTone } from '../../focused/people/status'
import { visibleText } from '../../markdown/visibleText'
import { ProjectBadge } from '../../projects/ProjectBadge'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { Count } from '../../ui/signs/Count'
import { Dot, Status } from '../../ui/signs/Dot'
import { SkeletonLine } from '../../ui/signs/Loading'
import { STAYS_INSIDE } from '../../ui/overlays/floating'
import { Icon } from '../../ui/signs/Icon'
import { CardName, OpeningCard } from '../OpeningCard'
import { ProjectActions } from '../ProjectActions'
import type { BusinessLine, BusinessSummary, BusinessTeam } from './businessSummary'

type BusinessCardProps = {
  readonly project: Project
  /** Nothing while the business is still to come. */
  readonly summary: BusinessSummary | undefined
  /** It is the only one, and so has room for its teams. */
  readonly alone: boolean
  readonly act: Bridge['act']
  readonly onOpen: (projectId: string) => void
  readonly onOpenNeed: (projectId: string, needId?: string) => void
  readonly onSettings: (project: Project) => void
}

/** One business on the home. A summary keeps its identity until the business changes. */
export const BusinessCard = memo((props: BusinessCardProps) => {
  // The props are also kept whole, because Facts and Line take them on together with the summary.
  const { project, summary, alone, onOpen, onSettings } = props
  // Shared by the card, its name and the Open button. OpeningCard passes over presses on buttons,
  // so this runs once for each press.
  const open = (): void => onOpen(project.id)
  return (
    <OpeningCard className={classes('business-card', alone && 'business-alone')} onOpen={open}>
      <header className="business-top">
        <ProjectBadge name={project.name} size={36} />
        <div className="business-name">
          <CardName name={project.name} onOpen={open} />
          <p className="clip muted">{summary ? staffLine(summary) : <SkeletonLine width="60%" />}</p>
        </div>
        <ProjectActions {...{ project, onSettings }} />
        <Button size="small" onClick={open}>
          Open
        </Button>
      </header>
      {summary ? <Facts {...props} {...summary} /> : <ToCome />}
    </OpeningCard>
  )
})

const ToCome = () => (
  <div className="business-lines">
    <span className="spoken">Loading</span>
    <p className="business-line">
      <SkeletonLine width="75%" />
    </p>
    <p className="business-line">
      <SkeletonLine width="50%" />
    </p>
  </div>
)

/**
 * Gets the card's props and the summary's fields in one object, and is rendered only when there is
 * a summary. A need is keyed by its id, so its line survives a change of wording. Other lines are
 * keyed by kind and text, so two of them in one business have to differ in one or the other.
 */
const Facts = (props: BusinessCardProps & BusinessSummary) => {
  // Beside other businesses the teams appear only as a number in the staff line.
  const { alone, lead, lines, teams } = props
  return (
    <>
      {lines.length > 0 && (
        <ul className="business-lines">
          {lines.map(line => (
            <li key={line.kind === 'needs' ? line.need.id : `${line.kind} ${textOf(line)}`}>
              <Line {...props} line={line} />
            </li>
          ))}
        </ul>
      )}
      {alone && teams.length > 0 && (
        <ul className="business-teams" aria-label="Teams">
          {teams.map(team => (
            <Team key={team.id} team={team} managerName={nameOf(lead)} />
          ))}
        </ul>
      )}
    </>
  )
}

/**
 * A business may have no lead yet. The manager's standard name then stands in, both in the staff
 * line and for teams without people.
 */
const nameOf = (lead: BusinessSummary['lead']): string => lead?.name ?? MANAGER.name

/**
 * Three hires and two teams give "… and 3 hires" and "2 teams". Without hires the first part says
 * so in words, and without teams the second is false, so that no "0 teams" shows.
 */
const staffLine = ({ lead, hires, teams }: BusinessSummary): string =>
  dotted(
    hires ? `${nameOf(lead)} and ${plural(hires, 'hire')}` : `${nameOf(lead)}, no hires yet`,
    teams.length > 0 && plural(teams.length, 'team'),
  )

type LineProps = BusinessCardProps & { readonly line: BusinessLine }

const Line = ({ line, project, act, onOpen, onOpenNeed }: LineProps) => {
  switch (line.kind) {
    // Passes no needId, since this line stands for no single need. The need's own line below
    // passes one.
    case 'week':
      return (
        <button
          type="button"
          className="business-line business-line-needs"
          data-tip={visibleText(line.text)}
          onClick={() => onOpenNeed(project.id)}
        >
          <Dot tone="needs" />
          <span className="clip">{visibleText(line.text)}</span>
          <span className="business-show">Show me</span>
        </button>
      )
    case 'needs': {
      // The tip joins title and sentence on two lines, and the filter drops a missing sentence so
      // that no empty line is left. The story stands after the button, as it has actions of its
      // own and buttons can't be nested. It is keyed by its cause, so a new cause starts with
      // fresh state.
      const { id, cause, title, sentence, story } = line.need
      return (
        <>
          <button
            type="button"
            className="business-line business-line-needs"
            data-tip={visibleText([title, sentence].filter(Boolean).join('\n'))}
            onClick={() => onOpenNeed(project.id, id)}
          >
            <Dot tone="needs" />
            <span className="clip">{visibleText(title)}</span>
            <span className="business-show">Show me</span>
          </button>
          {story && (
            <div {...STAYS_INSIDE}>
              <StuckLine key={cause} story={story} act={action => act(project.id, action)} />
            </div>
          )}
        </>
      )
    }
    // The visible words are put together here so that the task can be muted, while the tip takes
    // the same sentence from textOf. A change of wording has to be made in both.
    case 'working':
      return (
        <p className="business-line" data-tip={visibleText(textOf(line))}>
          <Dot tone="busy" />
          <span className="clip">
            {visibleText(line.name)} is working
            {line.what && <span className="muted"> on {quoted(visibleText(line.what))}</span>}
          </span>
        </p>
      )
    // A button inside the card doesn't count as a press on the card, so this one has to open the
    // business itself.
    case 'more':
      return (
        <button type="button" className="business-line" onClick={() => onOpen(project.id)}>
          <Dot tone="needs" />
          {line.text}
        </button>
      )
    case 'idle':
      return (
        <p className="business-line">
          <Dot tone="free" />
          {line.text}
        </p>
      )
    // These two differ only in icon and tip. A finished line brings its own tip; the next one
    // repeats its text, which may be clipped in the line.
    case 'finished':
    case 'next':
      return (
        <p className="business-line" data-tip={visibleText(line.kind === 'finished' ? line.tip : line.text)}>
          <Icon name={line.kind === 'finished' ? 'check' : 'calendar'} />
          <span className="clip">{visibleText(line.text)}</span>
        </p>
      )
    default:
      // Each kind above returns, so nothing is left for this branch. A kind added to BusinessLine
      // without a case here fails the type check.
      return line satisfies never
  }
}

/**
 * Gives the plain sentence of a line, for the tip and for the keys in Facts. Needs are excluded by
 * type, as they are known by their id. The text is raw, so whoever shows it passes it through
 * visibleText first.
 */
const textOf = (line: Exclude<BusinessLine, { kind: 'needs' }>): string => {
  if (line.kind !== 'working') return line.text
  return `${line.name} is working${line.what ? ` on ${quoted(line.what)}` : ''}`
}

/**
 * A team of six shows four avatars and +2. The tip still names all six.
 */
const MOST_AVATARS = 4

type TeamProps = { readonly team: BusinessTeam; readonly managerName: string }

const Team = ({ team: { name, people, tone, needs }, managerName }: TeamProps) => {
  // Used twice for a team without people: in the tip, where the names would be, and in the place
  // of the avatars.
  const covering = `${managerName} is covering`
  const who = people.length ? people.map(person => person.name).join(', ') : covering
  return (
    <li className="business-team" data-tip={visibleText(`${name}: ${who}`)}>
      <span className="clip">{visibleText(name)}</span>
      {people.length ? (
        <span className="business-people">
          {people.slice(0, MOST_AVATARS).map(person => (
            <Avatar key={person.id} agent={person} size={20} />
          ))}
          {people.length > MOST_AVATARS && <Count>{`+${people.length - MOST_AVATARS}`}</Count>}
        </span>
      ) : (
        <span className="clip muted small">{covering}</span>
      )}
      <Status tone={tone}>{tone === 'needs' && needs > 1 ? `Needs you · ${needs}` : TONE_WORD[tone]}</Status>
    </li>
  )
}

/**
 * The record requires a word for each tone. Only a team with more than one need departs from it:
 * one need reads "Needs you", three read "Needs you · 3".
 */
const TONE_WORD: Readonly<Record<StatusTone, string>> = { needs: 'Needs you', busy: 'Working', free: 'Quiet' }
