/**
 * What a test starts or changes, and how it is put back whatever becomes of the test.
 *
 *     const server = http.createServer(answer).listen(0, '127.0.0.1')
 *     atEnd(() => server.close())
 */
import { afterAll, onTestFinished, TestRunner } from 'vitest'

type Work = () => unknown

const whenFileEnds: Work[] = []

afterAll(async () => {
  const failures: unknown[] = []
  for (const work of whenFileEnds.toReversed()) {
    try {
      await work()
    } catch (failure) {
      failures.push(failure)
    }
  }
  if (failures.length === 1) throw failures[0]
  if (failures.length > 1) throw new AggregateError(failures, failures.join('\n'))
})

/**
 * Does something when the test ends, latest first. Called outside a test (at the top of a file, in
 * `beforeAll`), it waits for the end of the file. So it does for concurrent tests, which Vitest can't tell apart.
 */
export function atEnd(work: Work): void {
  const test = TestRunner.getCurrentTest()
  if (!test || test.concurrent) {
    whenFileEnds.push(work)
    return
  }
  onTestFinished(async () => {
    await work()
  })
}

/** Does something when the file's last test has ended, latest first, also when a test asks for it. */
export const atFileEnd = (work: Work): void => void whenFileEnds.push(work)

type Variables = Readonly<Record<string, string | undefined>>

/** Sets variables of this process's environment until the test ends; undefined removes one. */
export function setEnvironment(variables: Variables): void {
  const before = Object.fromEntries(Object.keys(variables).map(name => [name, process.env[name]]))
  assign(variables)
  atEnd(() => assign(before))
}

function assign(variables: Variables): void {
  for (const [name, value] of Object.entries(variables)) {
    if (value === undefined) delete process.env[name]
    else process.env[name] = value
  }
}
