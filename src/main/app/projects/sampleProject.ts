/**
 * The sample project: a one-page website for Rediv, a made-up habit tracker, with a team and a planned sprint,
 * so that a newcomer can watch agents work without preparing anything. All of it is plain files.
 */
import { join } from 'node:path'
import { REVIEWER } from '../../../shared/agents/projectParts'
import { TEMPLATES } from '../../../shared/agents/templates'
import { DATA_FOLDER, PRODUCT_NAME } from '../../../shared/app/brand'
import type { BoardCard } from '../../../shared/board/board'
import type { NewAgent } from '../../../shared/channels/team'
import type { Sprint } from '../../../shared/planning/sprints'
import { ensureTeam } from '../../agents/loadTeam'
import { writeAgent } from '../../agents/newAgents'
import { writeText } from '../../files/store'

/** Writes the sample into a new, empty folder. */
export const writeSample = (folder: string): void => {
  // The cards, the sprint and the welcome note share this one moment, so none of them looks older
  // or newer than the rest.
  const now = Date.now()
  const data = join(folder, DATA_FOLDER)
  writeText(join(folder, 'README.md'), README)
  writeText(join(folder, 'index.html'), PAGE)
  writeText(join(folder, 'style.css'), STYLE)
  // The lists in board.json and sprints.json each sit under a key of an object, not at the top
  // level.
  writeText(join(data, 'board.json'), pretty({ cards: cards(now) }))
  writeText(join(data, 'sprints.json'), pretty({ sprints: [sprint(now)] }))
  writeText(join(data, 'settings.json'), pretty(SETTINGS))
  // Markdown goes out as it is, since `pretty` would turn it into one quoted JSON string.
  writeText(join(data, 'notes', 'welcome.md'), welcome(now))

  ensureTeam(folder)
  // Takes just the first agent of the `code` template. Should that template be gone or have no
  // agents, `engineer` is undefined and the loop passes over it: the sample still gets its Writer
  // and Reviewer, but two sprint cards would name an assignee that was not written here.
  const [engineer] = TEMPLATES.find(({ id }) => id === 'code')?.agents ?? []
  for (const agent of [engineer, WRITER, REVIEWER]) if (agent) writeAgent(folder, agent)
}

/**
 * Indents by two spaces and ends with a line break, so that the files read well in an editor and a
 * later change shows up in git as a few lines.
 */
const pretty = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`

const README = `# Rediv

A landing page for Rediv, a small habit tracker. This is a sample project for ${PRODUCT_NAME}: open the board to see the sprint that the lead planned, then press Start sprint and watch the agents build it.
`

const PAGE = `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <title>Rediv</title>
    <link rel="stylesheet" href="style.css" />
  </head>
  <body>
    <header>
      <h1>Rediv</h1>
    </header>
    <main>
      <h2>TODO: hero headline</h2>
      <p>TODO: one line on what Rediv does.</p>
      <form>
        <input type="email" placeholder="you@example.com" />
        <button>Join the waitlist</button>
      </form>
    </main>
  </body>
</html>
`

/**
 * The fixed width of 960 pixels is the very thing that `s-resp` asks to change. A page that
 * already fitted a phone would leave that card without work.
 */
const STYLE = `body {
  margin: 0;
  font-family: system-ui, sans-serif;
}

main {
  width: 960px;
  margin: 40px auto;
}
`

/**
 * The card `s-hero` has `writer` as its assignee, and the welcome note speaks of the Writer, so a
 * new name here has to be carried to both.
 */
const WRITER: NewAgent = {
  name: 'Writer',
  role: 'Headlines, product copy and microcopy',
  instructions: `You write for a reader who decides within five seconds whether to read on.

- Use plain words, and give each line one idea.
- For a headline, offer two or three options and say which one you would pick, and why.
- Put your text straight into the page's markup and leave its structure as it is.

Finish with a short summary of what you changed and where.`,
}

/**
 * The welcome note repeats the daily 5 dollars and says that the Reviewer checks finished cards,
 * which goes with `reviewMode`. Neither text is derived from these values.
 */
const SETTINGS = { reviewMode: 'agent', maxParallel: 2, budget: { dailyUsd: 5 } }

/**
 * Ties the two files together: it is the sprint's own id and the `sprintId` of each card planned
 * for it.
 */
const SPRINT = 'sample'

/**
 * The link runs both ways: `cardIds` lists the same three cards that carry this sprint's id, so
 * adding or dropping one means editing both places. Their estimates come to 0.4 + 0.6 + 0.7 = 1.7
 * dollars, which leaves room within the budget of 3.
 */
const sprint = (now: number): Sprint => ({
  id: SPRINT,
  goal: 'A launch-ready landing page',
  status: 'planning',
  createdAt: now,
  days: 3,
  budgetUsd: 3,
  cardIds: ['s-hero', 's-resp', 's-form'],
  burndown: [],
})

const cards = (now: number): readonly BoardCard[] => {
  // Each card spreads this in and so holds the same `noteIds` array. That does no harm as long as
  // the cards are just turned into JSON, where each gets a list of its own.
  const common = { noteIds: [], createdBy: 'lead', createdAt: now, updatedAt: now }
  return [
    {
      ...common,
      id: 's-hero',
      title: 'Write the hero headline and subline',
      description:
        'Replace the two TODOs in index.html with a headline and a one-line subline. Rediv is a habit tracker for people who gave up on habit trackers.',
      doneWhen:
        'No TODO is left on the page. The headline has fewer than 8 words, and the subline is one sentence that says what the product does.',
      column: 'todo',
      order: 0,
      sprintId: SPRINT,
      assignee: 'writer',
      estimate: { usd: 0.4, minutes: 3 },
    },
    {
      ...common,
      id: 's-resp',
      title: 'Make the page work on phones',
      description:
        'The main area is always 960 pixels wide. Make the page read well from 360 pixels up to a desktop screen.',
      doneWhen:
        'At 360 pixels nothing scrolls sideways. The form stands on one line from 480 pixels up, and stacks below that.',
      column: 'todo',
      order: 1,
      sprintId: SPRINT,
      assignee: 'engineer',
      estimate: { usd: 0.6, minutes: 5 },
    },
    {
      ...common,
      id: 's-form',
      title: 'Validate the waitlist email',
      description:
        "Check the email before the form is submitted, and say clearly when it isn't valid. There is no server behind the form yet, so on success put a thank-you in its place.",
      doneWhen:
        "An invalid address shows a message beside the field and doesn't submit. A valid one replaces the form with a thank-you.",
      column: 'todo',
      order: 2,
      sprintId: SPRINT,
      assignee: 'engineer',
      blockedBy: ['s-resp'],
      estimate: { usd: 0.7, minutes: 6 },
    },
    {
      ...common,
      id: 's-analytics',
      title: 'Add privacy-friendly analytics',
      description: 'Later: count visits without cookies.',
      column: 'backlog',
      order: 0,
    },
    {
      ...common,
      id: 's-name',
      title: 'Decide whether “Rediv” is the final name',
      description: 'This card is yours: agents never start it. Move it yourself once you have decided.',
      column: 'todo',
      order: 3,
      assignee: 'me',
    },
  ]
}

/**
 * The block between the dashes is the note's front matter and has to start at the first character.
 * The amounts of $3 and $5, the three cards and the agents' names are typed out here, so they must
 * follow any change to the sprint, the settings or the team.
 */
const welcome = (now: number): string => `---
title: How this project works
cards: []
updated: ${now}
updatedBy: me
---

This is a sample. Everything in it is a plain file in this folder: look at it in the editor or in git.

## What's set up

- **Agents.** Engineer, Writer and Reviewer are one Markdown file each in \`${DATA_FOLDER}/agents\`. The lead talks to you and hands them work.
- **A planned sprint.** Three cards lead to its goal. Each says what done means and what it should cost, and one waits for another.
- **Review.** The Reviewer checks every finished card against its done-when. A card that fails goes back with notes.
- **Budgets.** The sprint may spend $3, and the whole project stops for the day at $5. "Unlimited usage" is on at first, and until you switch it off in the profile menu neither of them stops anything.

## Try it

1. Open the board and press **Start sprint**. A card starts when you move it to Doing, or by itself once "Auto-start future tasks" is on in the project settings.
2. Watch a card go from Doing to Review to Done.
3. When the cards are done, press **Close sprint**. The lead looks back on it and may suggest changes to the agents' instructions, which you accept or decline one by one.
`
