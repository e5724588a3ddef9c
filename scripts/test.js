/**
 * `npm test`: checks formatting, lint, layers and types, builds, and runs every test. With arguments, which are
 * those of Vitest (`npm test -- src/shared`), it only builds and runs the tests they name.
 */
import { BUILD, CHECKS, runCheck } from './checks.js'
import { setUpForTests } from './prepare.js'
import { missingLine } from './testPrograms.js'

setUpForTests()
const args = process.argv.slice(2)
const checks = Object.entries(args.length ? BUILD : CHECKS)
const faults = await Promise.all(checks.map(([name, command]) => runCheck(name, command)))
let passed = faults.filter(fault => !fault).length
let failed = faults.length - passed

const built = checks.every(([name], at) => !(name in BUILD) || !faults[at])
if (built) {
  const { runTests } = await import('./runTests.js')
  const tests = await runTests(args)
  passed += tests.passed
  failed += tests.failed
} else {
  console.log("The tests didn't run, because the build failed.")
}
for (const fault of faults) if (fault) console.log(fault)
const missing = missingLine()
if (missing) console.log(missing)
if (missing && process.env.CI) failed += 1
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed ? 1 : 0)
