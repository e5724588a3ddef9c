import { expect, test } from 'vitest'
import { mangled, PLANTED, randomFrom, shellLine } from '../../../test/kit/shellLines'
import { shop } from '../../../test/kit/stepScene'
import { stepRisk } from './stepRisk'

test('a risky command is found wherever it stands, and no accident makes the judgement throw', () => {
  const random = randomFrom(3)
  for (let count = 0; count < 5000; count++) {
    const command = shellLine(random).replaceAll(PLANTED, 'git push')
    if (!stepRisk('Bash', { command }, shop())) expect.fail(command)
    stepRisk('Bash', { command: mangled(command, random) }, shop())
  }
})
