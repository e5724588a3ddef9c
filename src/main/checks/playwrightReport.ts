/** Playwright's report, and the failures in it. */
import { z } from 'zod'

const ERROR = z.object({ message: z.string().default('') })

const RESULT = z.object({
  status: z.string().optional(),
  error: ERROR.optional(),
  errors: z.array(ERROR).default([]),
  attachments: z.array(z.object({ name: z.string(), path: z.string().optional() })).default([]),
})

/** One run of a test, in one browser for instance; it has a result for each try. */
const TEST = z.object({ status: z.string().optional(), results: z.array(RESULT).default([]) })

const SUITE = z.object({
  title: z.string().default(''),
  file: z.string().optional(),
  specs: z
    .array(z.object({ title: z.string(), file: z.string().optional(), tests: z.array(TEST) }))
    .default([]),
  get suites() {
    return z.array(SUITE).optional()
  },
})

export const PLAYWRIGHT_REPORT = z.object({
  /** The files of the report are named from `rootDir`. */
  config: z.object({ rootDir: z.string().optional() }).optional(),
  suites: z.array(SUITE),
  /** What went wrong outside of any test. */
  errors: z.array(ERROR).default([]),
  stats: z.object({ expected: z.number(), flaky: z.number().default(0) }).default({ expected: 0, flaky: 0 }),
})

type PlaywrightReport = z.infer<typeof PLAYWRIGHT_REPORT>

export type SpecFailure = {
  readonly file: string
  readonly title: string
  /** After a time-out, the second says which call hung. */
  readonly errors: readonly string[]
  /** Screenshots and the like. */
  readonly saved: readonly string[]
}

/** The tests that failed at their last try. */
export const failuresOf = ({ suites }: PlaywrightReport): readonly SpecFailure[] =>
  suites.flatMap(suite => failuresIn(suite, '?', []))

const failuresIn = (
  suite: z.infer<typeof SUITE>,
  outerFile: string,
  outerTitles: readonly string[],
): readonly SpecFailure[] => {
  const suiteFile = suite.file ?? outerFile
  const titles = [...outerTitles, suite.title]
  const own = suite.specs.flatMap(({ file = suiteFile, title, tests }) => {
    const path = [...titles, title].filter(part => part && part !== file).join(' > ')
    return tests.flatMap(failureOf).map(failure => ({ file, title: path, ...failure }))
  })
  return [...own, ...(suite.suites ?? []).flatMap(inner => failuresIn(inner, suiteFile, titles))]
}

const failureOf = (test: z.infer<typeof TEST>): readonly Pick<SpecFailure, 'errors' | 'saved'>[] => {
  const last = test.results.at(-1)
  // A test may be marked as one that has to fail.
  if (!last?.status || ['passed', 'skipped'].includes(last.status) || test.status === 'expected') return []
  const said = (last.errors.length ? last.errors : [last.error]).flatMap(error => error?.message || [])
  const errors = said.length ? said : [last.status]
  return [
    { errors, saved: last.attachments.flatMap(({ name, path }) => (path && name !== 'trace' ? path : [])) },
  ]
}
