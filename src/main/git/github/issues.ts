/*
 * Lists open issues through gh and evens out null bodies and labels; only when the listing fails
 * does it check the sign-in, to give a clearer error.
 */
import type { TrackerIssue } from '../../../shared/channels/github'
import { root } from '../repository'
import { ghJson, ghReady } from './gh'

type Issue = Pick<TrackerIssue, 'number' | 'title' | 'url'> & {
  readonly body: string | null
  readonly labels: readonly { readonly name: string }[] | null
}

/** The newest open issues of a project's repository on GitHub. */
export const githubIssues = async (folder: string, most = 100): Promise<readonly TrackerIssue[]> => {
  const args = ['issue', 'list', '--state', 'open', '--limit', String(most)]
  const top = await root(folder)
  const issues = await ghJson<readonly Issue[]>(top, args, 'number,title,body,url,labels', 30_000).catch(
    async (error: unknown) => {
      // ENOENT means that gh couldn't be started, so asking it about the sign-in would fail too
      // and wrongly blame that.
      const isInstalled = !(error instanceof Error && 'code' in error && error.code === 'ENOENT')
      // When gh is signed in, the first error goes on unchanged.
      if (isInstalled && !(await ghReady(top))) throw new Error(SIGN_IN, { cause: error })
      throw error
    },
  )
  return issues.map(({ body, labels, ...issue }) => ({
    ...issue,
    body: body ?? '',
    labels: (labels ?? []).map(label => label.name),
  }))
}

const SIGN_IN = 'Sign in to GitHub first: run `gh auth login` in the terminal.'
