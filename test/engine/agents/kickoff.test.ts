/*
 * Checks what the lead is asked at the start of a project, and that a template fills up a team
 * without doubling anyone.
 */
import { expect, test } from 'vitest'
import { openTeam } from '../../kit/team'

test('without a goal the lead picks one, and a folder with instructions gets no second file of them', async () => {
  const { office, queueOf } = await openTeam({ held: true, files: { 'CLAUDE.md': 'Be kind.' } })
  // The file of instructions is wanted here, but CLAUDE.md is there already, so the lead's message
  // doesn't mention AGENTS.md.
  const asked = { goal: ' ', profile: { parts: ['seo'], extras: [] }, writeAgentsMd: true } as const
  await Promise.all([office.kickoff(asked), office.kickoff(asked)]) // a double click
  expect(office.chatOf('lead').list).toMatchObject([{ kind: 'user', text: 'Kick off this project.' }])
  expect(office.settings.profile).toEqual({ parts: ['seo'], extras: [] })
  expect(queueOf('lead')).toEqual([
    expect.stringMatching(/pick a sensible first goal[^]*SEO \(the user ticked it\)/),
  ])
  expect(queueOf('lead')[0]).not.toContain('AGENTS.md')
})

test('a template adds only those whom the team lacks', async () => {
  // The file is called `e`, so the engineer is recognised by the name inside, whatever its case,
  // and Tester alone is added.
  const files = { '.halvo/agents/e.md': '---\nname: engineer\n---\n' }
  const { office, notesOf } = await openTeam({ held: true, files })
  office.act({ type: 'apply_template', id: 'code' })
  office.act({ type: 'apply_template', id: 'code' })
  expect(notesOf('lead').map(note => note.split(' A good')[0])).toEqual([
    'Added Tester from the Code team.',
    'The Code team is already here.',
  ])
})
