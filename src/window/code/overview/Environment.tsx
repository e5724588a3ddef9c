/*
 * Lists a project's surroundings as rows: its name and folder, repository, last commit, the
 * agent's model, today's spend, the team's month and the dev server. Most of it is read from the
 * office state and the git value handed in, and rows without anything to tell are left out. The
 * state kept here is whether the command log is open. A preview from the dev server leads to the
 * browser pane, first by showing the pane and then by raising an event with the address.
 */
import { useState } from 'react'
import { shortModel } from '../../../shared/accounts/modelNames'
import { SYSTEM } from '../../../shared/app/systemWords'
import { capDollars, dollars, spentWords } from '../../../shared/basics/dollars'
import type { ProjectEnv } from '../../../shared/channels/agents'
import type { TeamBudget } from '../../../shared/channels/officeEvents'
import { api } from '../../app/state/api'
import { raise } from '../../app/appEvents'
import { atFirstUse } from '../../app/atFirstUse'
import { Button } from '../../ui/buttons/Button'
import { tildify } from '../../ui/format'
import { Section } from '../../ui/Section'
import { RepoRows } from '../branches/RepoRows'
import { DevServer } from '../DevServer'
import type { PaneProps } from '../panes/bodies'
import { Row, RowToCome } from '../panes/Row'

/**
 * The dynamic import keeps the log's code out of this module, and the component is first rendered
 * when someone opens the log.
 */
const CommandLog = atFirstUse(async () => (await import('../CommandLog')).CommandLog)

/**
 * The git value comes from the parent, which hands the same one to the changes section, so both
 * agree on whether there is a repository.
 */
type EnvironmentProps = Pick<PaneProps, 'project' | 'office' | 'agent' | 'onShowPane'> & {
  /** Null without a repository, and undefined until that is known. */
  readonly git: ProjectEnv['git'] | undefined
}

/** Where the project lives, what runs in it and what it costs. */
export const Environment = ({ project, office, agent, onShowPane, git }: EnvironmentProps) => {
  const [showsLog, setShowsLog] = useState(false)
  const { spendToday, tokensToday, dailyBudget, teamBudget, commands } = office
  // Some of today's tokens have no price. The spend row then shows even at a spend of zero, since
  // zero wouldn't be the whole truth. A daily budget of zero counts as no cap.
  const isUnpriced = Boolean(tokensToday.unpriced)
  // Showing the pane comes before the event, so the request for the pane is already made when the
  // address goes out.
  const preview = (url: string): void => {
    onShowPane('browser')
    raise('app:browser-open', url)
  }
  return (
    <Section title="Environment">
      <Row icon="project" label={project.name} />
      <Row
        icon="folder"
        label={tildify(project.folder)}
        tip={`Open in ${SYSTEM.fileManager}`}
        // A folder that is gone can't be opened, and the rows below say what that means.
        onClick={() => void api.openPath(project.folder).catch(() => undefined)}
      />
      <RepoRows key={project.id} projectId={project.id} />
      {git === undefined && <RowToCome />}
      {git?.lastCommit && (
        <Row icon="check" label={git.lastCommit} hint="Last commit" tip={`Last commit: ${git.lastCommit}`} />
      )}
      {agent?.context && <Row icon="model" label={shortModel(agent.context.model)} hint={agent.name} />}
      {(spendToday > 0 || isUnpriced || Boolean(dailyBudget)) && (
        <Row
          icon="spend"
          label={`${spentWords(spendToday, isUnpriced)} today`}
          hint={dailyBudget ? `of a ${dollars(dailyBudget)} cap` : 'No daily cap'}
          tip="Spend in this project today. Set caps in project settings."
        />
      )}
      {teamBudget && <TeamMonth {...teamBudget} />}
      <DevServer projectId={project.id} onPreview={preview} />
      <Button kind="quiet-link" className="overview-log" onClick={() => setShowsLog(true)}>
        {`Command log (${commands.length})`}
      </Button>
      {showsLog && <CommandLog onClose={() => setShowsLog(false)} />}
    </Section>
  )
}

/** Each has a row of its own: beside both caps, neither amount would have room. */
const TeamMonth = ({ person, personCap, project, projectCap }: TeamBudget) => {
  // The parts that both rows share. "as const" keeps the icon's type at the literal "spend";
  // widened to string, it wouldn't fit the icon names that a row accepts.
  const month = { icon: 'spend', tip: MONTH_TIP } as const
  return (
    <>
      <Row {...month} label={`${dollars(person)} you this month`} hint={ofCap(personCap)} />
      {projectCap !== undefined && (
        <Row {...month} label={`${dollars(project)} project this month`} hint={ofCap(projectCap)} />
      )}
    </>
  )
}

/**
 * Stands below the component that uses it, which works because it is read at rendering, after the
 * module has run.
 */
const MONTH_TIP = "The team's monthly budgets, set in Workspace rules. Everyone's spend counts."

/**
 * Tests for undefined and not for falsiness, so a cap of zero is still named. Without a cap the
 * result is undefined, and the row then leaves its hint out.
 */
const ofCap = (cap: number | undefined): string | undefined =>
  cap === undefined ? undefined : `of ${capDollars(cap)}`
