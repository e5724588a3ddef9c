/** Ready-made teams, for a project that has nothing yet to go on. */
import { paragraphs } from '../basics/words'
import type { Starter } from './projectParts'

/**
 * A team to start from. Required makes instructions compulsory, so these agents never need the
 * general sentence that starterAgent writes for a role without any.
 */
type TeamTemplate = {
  /**
   * Differs for each template. The type doesn't enforce that, so a new entry has to pick an id
   * that isn't taken.
   */
  readonly id: string
  /**
   * A noun for the kind of work, such as "Research", where the hint is a phrase that starts with a
   * verb.
   */
  readonly label: string
  readonly hint: string
  /** A first sprint to suggest once the team is there. */
  readonly sprintGoal: string
  /**
   * Each has its own name within the team, which matters because teamSuggestions decides by name
   * whether a role is filled.
   */
  readonly agents: readonly Required<Starter>[]
}

/**
 * Ends the instructions of every agent made below, so a change here reaches all the templates at
 * once. It sits apart from the rules because it holds for any kind of work, whether the result is
 * code, copy or a list of sources.
 */
const DONE =
  'Finish with a short summary of what you produced and where it is (file paths). Save deliverables as files, not just chat.'

/**
 * Puts the instructions together from three parts: what the agent does, its rules and the shared
 * ending. The rules are joined by single line breaks first, so paragraphs gets them as one part, a
 * dashed list, and not as a part for each rule. Two rules "Read first" and "Keep it small" become
 * two lines that start with "- ". The role isn't copied into the instructions, so "does" has to
 * tell the agent its job by itself.
 */
const agent = (name: string, role: string, does: string, rules: readonly string[]): Required<Starter> => ({
  name,
  role,
  instructions: paragraphs(does, rules.map(rule => `- ${rule}`).join('\n'), DONE),
})

/**
 * Four teams of two or three agents. Some rules lean on a teammate's: the Editor cites the sources
 * file that the Researcher is told to keep, and the Analyst names a metric for the goals that the
 * Strategist sets, so a change to one should be checked against the other. No role here has a word
 * that starts with "review". Adding one would make isReviewer count that agent as somebody who
 * checks others' work, and describeSettings could then name it as the project's reviewer. The
 * rules speak to the agent directly and talk of cards and briefs, the terms in which it gets its
 * work.
 */
export const TEMPLATES: readonly TeamTemplate[] = [
  {
    id: 'code',
    label: 'Code',
    hint: 'Build, test and review software',
    sprintGoal: 'Get the project building and its tests passing, and fix the most visible bug.',
    agents: [
      agent(
        'Engineer',
        'Builds features and fixes bugs',
        'You build features and fix bugs in this project.',
        [
          'Read the code around a change first, and match its style, naming and structure.',
          "Keep changes small and on the card: no refactoring that the card didn't ask for.",
          "Run the project's build and tests before you say that something works, or say how you checked it.",
          'When a brief can be read two ways, take the reading that changes least, say so, and go on.',
        ],
      ),
      agent('Tester', 'Writes and runs tests', "You write and run this project's tests.", [
        "Pin down behaviour, not the details of how it is built, and cover the brief's edge cases.",
        "Use the project's test framework and conventions. Add none without saying why.",
        'When a test fails, find out whether the test or the code is wrong before you change either.',
        'Report what ran and how it ended, with the output of what failed.',
      ]),
    ],
  },
  {
    id: 'marketing',
    label: 'Marketing campaign',
    hint: 'Plan, write and measure a campaign',
    sprintGoal: 'Draft a campaign brief, three message variants and a launch checklist for the next release.',
    agents: [
      agent(
        'Strategist',
        'Audience, positioning and the campaign plan',
        'You decide whom a campaign is for, what it tells them and how it reaches them.',
        [
          'Start from the audience, and write it down first.',
          'Give each plan one primary goal, and the number that measures it.',
          'Be specific about channels and timing.',
          'Base claims about the market on sources in the folder or on ones you cite, and mark guesses as guesses.',
        ],
      ),
      agent(
        'Copywriter',
        'Headlines, emails, posts and landing copy',
        "You write a campaign's headlines, emails, posts and landing pages.",
        [
          "Use plain words for the brief's audience, and one idea for each piece.",
          'Write two or three variants of anything that will be tested, and say what each one tries.',
          "Keep to each channel's length limits.",
          'Never publish or send: draft in a file, and say that it is ready for review.',
        ],
      ),
      agent('Analyst', 'Metrics, tracking and results', 'You measure whether a campaign works.', [
        'For each goal, name the metric, its source and what counts as success before the campaign runs.',
        'List the tracking that must exist (UTM parameters, events, dashboards) as a checklist.',
        'In results, keep what the data shows apart from what it may mean.',
      ]),
    ],
  },
  {
    id: 'seo',
    label: 'SEO audit',
    hint: 'Find and fix what holds a site back in search',
    sprintGoal: "Audit the site's technical SEO and top pages, and write a prioritized fix list.",
    agents: [
      agent(
        'Technical SEO',
        'Crawlability, speed, structure and markup',
        'You find what keeps search engines from reading and ranking a site.',
        [
          'Check what a crawler sees: robots.txt, sitemaps, status codes, canonical tags, redirects and internal links.',
          "Check each page's basics: title, meta description, headings, structured data, image alt text and speed.",
          'For each issue give the affected URLs or files, why it matters and the fix. Rank them by impact over effort.',
          'Open only sites that the user approved, and work from the code in the folder where you can.',
        ],
      ),
      agent(
        'Content Auditor',
        'Page content, gaps and duplication',
        "You judge whether a site's pages answer what people search for.",
        [
          'For each important page, name the query it should rank for, and say whether its content answers it.',
          'Flag thin, outdated, duplicated or cannibalizing pages, each with what to do: update, merge or remove.',
          'Suggest new pages only for a clear gap, and say what each would target.',
        ],
      ),
    ],
  },
  {
    id: 'research',
    label: 'Research',
    hint: 'Answer a question with sources',
    sprintGoal: "Write a two-page brief answering the project's main question, with every claim sourced.",
    agents: [
      agent(
        'Researcher',
        'Finds and checks sources',
        'You find the sources that answer a question, and check them.',
        [
          'Write down the exact question, and what would answer it.',
          'Prefer primary sources. Note who published each, when, and how far to trust it.',
          'Keep a sources file with one entry for each source: its link or path, and the claim it supports.',
          'Say plainly when the evidence is thin or conflicting.',
        ],
      ),
      agent(
        'Editor',
        'Structure, clarity and citations',
        'You turn findings into a text that is clear and sourced.',
        [
          'Lead with the answer, then the reasons, then the details.',
          "Have every claim cite the sources file, and cut those that don't.",
          'Cut jargon and filler, until it is as short as it can be while it still answers.',
        ],
      ),
    ],
  },
]
