/**
 * A GitHub on this computer, for real git and real gh. The project's origin becomes its one repository, "shop/site".
 * An app that is started afterwards finds it too.
 *
 *     test.runIf(hasPrograms('gh'))('…', async () => {
 *       const github = await standInGitHub(project)
 *       …
 *       expect(github.pulls).toMatchObject([{ state: 'OPEN', baseRefName: 'dev' }])
 *       github.merge(1)                              // by hand, on the web site
 *       expect(github.git('log', '-1', '--format=%s', 'dev')).toBe('Add a footer (#1)')
 */
import { atEnd, setEnvironment } from './cleanup'
import { type GitHub, GITHUB_REMOTE, startGitHub } from './githubServer'
import { temporaryFolder, type TemporaryProject } from './project'

export async function standInGitHub(project: TemporaryProject): Promise<GitHub> {
  const github = await openGitHub()
  await putOnGitHub(project)
  return github
}

/** The same before there is a project, for an app that several tests share. */
export async function openGitHub(): Promise<GitHub> {
  const { github, env, stop } = await startGitHub(await temporaryFolder())
  atEnd(stop)
  setEnvironment(env)
  return github
}

/** Origin gets the branch that the project is on. */
export async function putOnGitHub(project: TemporaryProject): Promise<void> {
  await project.git('remote', 'add', 'origin', GITHUB_REMOTE)
  await project.git('push', '--quiet', '-u', 'origin', 'HEAD')
}
