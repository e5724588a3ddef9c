/** What a project can be made of, and the roles that a team for each of those parts begins with. */

/** One role of a starting roster. */
export type Starter = {
  /**
   * Also the key by which `rosterFor` merges a roster: of two starters with one name, the later
   * stands in the earlier's place. The parts `data` and `analysis` both bring an "Analyst", so a
   * project with both, in that order, gets one, whose role is "Turns data into charts and
   * findings".
   */
  readonly name: string
  /**
   * `profileBrief` prints it after the name, as "- QA: Tests, reviews and bug hunts", so it has to
   * make sense to the lead on a single line.
   */
  readonly role: string
  /**
   * Set only for the reviewer here. `profileBrief` leaves it out, so the lead reads no more than
   * the name and role of a starter.
   */
  readonly instructions?: string
}

/**
 * `as const` keeps each id a literal type, from which `Category` is made. The id `software` does
 * more than group parts: `rosterFor` compares against it to decide whether a team gets `QA`, so a
 * new category for parts that build software would bring no `QA` until that check knows it.
 */
export const CATEGORIES = [
  { id: 'software', label: 'Software' },
  { id: 'content', label: 'Content and marketing' },
  { id: 'design', label: 'Design' },
  { id: 'business', label: 'Research and business' },
] as const

/**
 * Derived from the list, so an entry of `PARTS` with a category that isn't listed doesn't compile.
 */
type Category = (typeof CATEGORIES)[number]['id']

/**
 * The id is a type parameter because `ProjectPart` is itself read off `PARTS`. Checking `PARTS`
 * against the default would make each type depend on the other; `PartInfo<string>` breaks that
 * circle, and readers of a finished part still get the narrow id by default.
 */
type PartInfo<Id extends string = ProjectPart> = {
  readonly id: Id
  readonly label: string
  readonly category: Category
  /**
   * May hold several starters, and their order is kept: `data` brings a data engineer and then an
   * analyst.
   */
  readonly roster: readonly Starter[]
  /** What the lead looks for in such a part, as the end of a sentence. */
  readonly lookFor: string
}

/**
 * `satisfies` checks the shape of each entry while `as const` keeps the literal ids for
 * `ProjectPart`. The ids are also what saved profiles hold, so renaming one makes `partInfo` find
 * nothing for projects saved under the old id, and their roster and brief pass over that part. The
 * order here doesn't reach a roster, which follows the order of the profile's parts. Ids have to
 * be unique, since `partInfo` stops at the first match.
 */
export const PARTS = [
  {
    id: 'website',
    label: 'Website',
    category: 'software',
    roster: [{ name: 'Web engineer', role: 'Pages, content, performance and SEO basics' }],
    lookFor: "the pages, how they're built and published",
  },
  {
    id: 'webapp',
    label: 'Web app',
    category: 'software',
    roster: [{ name: 'Frontend engineer', role: 'UI, components, styling and accessibility' }],
    lookFor: 'the main screens and how data flows through them',
  },
  {
    id: 'desktop',
    label: 'Desktop app',
    category: 'software',
    roster: [{ name: 'Desktop engineer', role: 'The app shell, native integrations and packaging' }],
    lookFor: 'how the app is structured, built and packaged',
  },
  {
    id: 'mobile',
    label: 'Mobile app',
    category: 'software',
    roster: [{ name: 'Mobile engineer', role: 'Screens, navigation and native APIs' }],
    lookFor: 'the screens, platforms and release setup',
  },
  {
    id: 'backend',
    label: 'Backend or API',
    category: 'software',
    roster: [{ name: 'Backend engineer', role: 'APIs, data, auth and migrations' }],
    lookFor: "the endpoints, the data model and how it's deployed",
  },
  {
    id: 'library',
    label: 'Library or CLI',
    category: 'software',
    roster: [{ name: 'Library engineer', role: 'The public API, compatibility and docs' }],
    lookFor: 'the public interface and who uses it',
  },
  {
    id: 'data',
    label: 'Data or ML',
    category: 'software',
    roster: [
      { name: 'Data engineer', role: 'Pipelines, sources and data quality' },
      { name: 'Analyst', role: 'Queries, charts and findings' },
    ],
    lookFor: 'the data sources, pipelines and models',
  },
  {
    id: 'infra',
    label: 'Infrastructure',
    category: 'software',
    roster: [{ name: 'Platform engineer', role: 'Infrastructure as code, environments and CI' }],
    lookFor: 'the environments and how changes ship',
  },
  {
    id: 'copy',
    label: 'Copy and docs',
    category: 'content',
    roster: [{ name: 'Copywriter', role: 'Product copy, docs and messaging' }],
    lookFor: "the voice, the audience and what's already written",
  },
  {
    id: 'campaigns',
    label: 'Campaigns',
    category: 'content',
    roster: [{ name: 'Marketing strategist', role: 'Audience, positioning and campaign plans' }],
    lookFor: 'the audience, the offer and the channels',
  },
  {
    id: 'seo',
    label: 'SEO',
    category: 'content',
    roster: [{ name: 'SEO specialist', role: 'Search audits, keywords and fixes' }],
    lookFor: 'the pages that matter and what they should rank for',
  },
  {
    id: 'social',
    label: 'Social',
    category: 'content',
    roster: [{ name: 'Social media manager', role: 'Posts, calendar and community' }],
    lookFor: "the channels and what's worked before",
  },
  {
    id: 'brand',
    label: 'Brand',
    category: 'design',
    roster: [{ name: 'Brand designer', role: 'Identity, guidelines and consistency' }],
    lookFor: 'the existing brand assets and guidelines',
  },
  {
    id: 'ui',
    label: 'UI and product design',
    category: 'design',
    roster: [{ name: 'Product designer', role: 'Flows, layouts and UI polish' }],
    lookFor: "the main flows and where they're rough",
  },
  {
    id: 'visuals',
    label: 'Visuals',
    category: 'design',
    roster: [{ name: 'Visual designer', role: 'Illustrations, images and layouts' }],
    lookFor: "the visual assets and where they're used",
  },
  {
    id: 'research',
    label: 'Research',
    category: 'business',
    roster: [{ name: 'Researcher', role: 'Finds and checks sources, on the web and in files' }],
    lookFor: 'the question being answered and the sources available',
  },
  {
    id: 'analysis',
    label: 'Analysis',
    category: 'business',
    roster: [{ name: 'Analyst', role: 'Turns data into charts and findings' }],
    lookFor: 'the data and the decisions it should inform',
  },
  {
    id: 'operations',
    label: 'Operations',
    category: 'business',
    roster: [{ name: 'Operations lead', role: 'Processes, tools and the day to day' }],
    lookFor: 'the processes and where they break down',
  },
  {
    id: 'finance',
    label: 'Finance',
    category: 'business',
    roster: [{ name: 'Finance analyst', role: 'Numbers, budgets and reporting' }],
    lookFor: "the numbers that matter and how they're tracked",
  },
] as const satisfies readonly PartInfo<string>[]

/**
 * The compiler's view only: `normalizeProfile` lets through any text as a part, so a value of this
 * type may be missing from `PARTS` at run time. That is why `partInfo` takes a plain string and
 * may return undefined, and why callers wrap it in `flatMap` with `?? []`.
 */
export type ProjectPart = (typeof PARTS)[number]['id']

/** Nothing for an id that this version doesn't know. */
export const partInfo = (id: string): PartInfo | undefined => PARTS.find(part => part.id === id)

/** Every team that builds software begins with one. */
export const QA: Starter = { name: 'QA', role: 'Tests, reviews and bug hunts' }

/** A reviewer that is hired like any specialist. The review flow reads its verdict line. */
export const REVIEWER: Required<Starter> = {
  name: 'Reviewer',
  role: 'Checks finished cards against their done-when',
  instructions: `You get a finished card's brief, its "done when" and the result: the changed files or the documents that were made, never the worker's chat or summary. You decide whether it is done.

How to review:
- Check the work, not the report. Read the changed files, and run the project's tests, linter or build when it has them.
- Judge against the done-when only. Anything it asks for that is missing or broken fails the card; a preference of style that it doesn't mention does not.
- Never fix the work, and edit no files.
- On a fail, list exactly what has to change.

End every review with exactly one line: "VERDICT: PASS" or "VERDICT: FAIL".`,
}

/** Roles that any kind of project may want. */
export const EXTRAS = [
  {
    id: 'pm',
    label: 'Project manager',
    roster: [
      { name: 'Project manager', role: 'Keeps the board current, writes briefs and sums up progress' },
    ],
  },
  { id: 'reviewer', label: 'Reviewer', roster: [REVIEWER] },
  { id: 'designer', label: 'Designer', roster: [{ name: 'Designer', role: 'Brand, visuals and UI polish' }] },
  { id: 'copywriter', label: 'Copywriter', roster: [{ name: 'Copywriter', role: 'Product copy and docs' }] },
] as const

/**
 * Saved in profiles like the ids of parts, and just as possibly unknown at run time; `rosterFor`
 * then adds nobody for it. Extras come after the parts and `QA`, so an extra wins over a part's
 * starter of the same name: with the part `copy` and the extra `copywriter` there is one
 * Copywriter, in the part's place but with the role "Product copy and docs".
 */
export type ProjectExtra = (typeof EXTRAS)[number]['id']
