import { expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { startApp } from '../../kit/app'
import { standInGitHub } from '../../kit/github'
import type { ModelRequest } from '../../kit/model'
import { scriptedModel } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { screenOf } from '../../kit/screen'
import { TEAM_FILES } from '../../kit/team'
import { WALK_MS } from '../../kit/teamApp'

const WALK = { timeout: WALK_MS }

test.runIf(hasPrograms('gh'))(
  'changes go from the working tree through a pull request into the base',
  WALK,
  async () => {
    const model = await scriptedModel()
    model.on(() => true, 'Noted.')
    model.on(({ system }: ModelRequest) => /commit message/i.test(system), 'Rename the soup')
    model.on(/pull request/i, 'TITLE: A better menu\n\nIt has fish.')
    const project = await temporaryProject({
      files: { ...TEAM_FILES, 'src/soup.ts': 'export const soup = 1\n'.repeat(9), 'fish.ts': 'fish\n' },
    })
    await standInGitHub(project)
    const app = await startApp({ project, env: { APP_VIEW_DEFAULT: 'developer' } })
    const { page } = app
    await page.setViewport({ width: 1400, height: 900 })
    const { press, type, sees, textsOf } = screenOf(page)
    await press('Show Changes')
    await sees('Start a branch to open a pull request')
    await type('New branch name', ' better  menu ')
    await press('Create branch')
    await sees('Switched to better-menu.')
    await expect.poll(() => textsOf('.branch-badge')).toEqual(['better-menu'])
  },
)
