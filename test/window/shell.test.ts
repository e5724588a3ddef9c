import { expect, test } from 'vitest'
import { startApp } from '../kit/app'
import { temporaryProject } from '../kit/project'

test('starts', async () => {
  let t = performance.now()
  const lap = (n: string) => {
    console.log(n, (performance.now() - t).toFixed())
    t = performance.now()
  }
  const app = await startApp({ project: await temporaryProject() })
  lap('start')
  console.log(await app.page.evaluate('document.body.innerText'))
  console.log(await app.page.evaluate('confirm("x?")'), app.asked)
  lap('x')
  await app.restart()
  lap('restart')
  console.log(await app.page.evaluate('document.body.innerText'))
})
