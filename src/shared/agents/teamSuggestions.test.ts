/*
 * Checks how roles are matched to the members of a team, and the instructions written for a role
 * that brings none.
 */
import { expect, test } from 'vitest'
import type { AgentFile } from '../channels/agents'
import { starterAgent, teamSuggestions } from './teamSuggestions'

const file = (id: string, name: string, role: string, orchestrator = false): AgentFile => ({
  id,
  name,
  role,
  orchestrator,
  lead: false,
  instructions: '',
  path: `/${id}.md`,
})

test('a role is filled by its name, and whoever reviews already can take the place of a Reviewer', () => {
  const team = [
    file('lead', 'Copywriter', 'Reviews plans', true),
    file('eve', 'designer', 'Previews'),
    file('qa', 'QA', 'Tests, reviews and bug hunts'),
  ]
  const roles = teamSuggestions(['copy', 'website'], team)
  expect(roles.map(({ starter, onTeam }) => `${starter.name}${onTeam ? ' ✓' : ''}`)).toEqual([
    'Project manager',
    'Reviewer',
    'Designer ✓',
    'Copywriter',
    'Web engineer',
    'QA ✓',
  ])
  expect(roles[1]?.usesInstead?.id).toBe('qa')
  // Kim fills the Reviewer's role by the id alone.
  expect(teamSuggestions([], [...team, file('reviewer', 'Kim', '')])[1]).toMatchObject({ onTeam: true })
})

test('someone new for a role is told what it is', () => {
  expect(starterAgent({ name: 'Designer', role: 'Brand and polish' }).instructions).toBe(
    "You're the team's designer. Your focus: brand and polish.",
  )
})
