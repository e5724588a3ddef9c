import type { TrackerIssue } from '../../../shared/channels/github'
import { root } from '../repository'
import { ghJson } from './gh'

type Issue = Pick<TrackerIssue, 'number' | 'title' | 'url'> & {
  readonly body: string | null
  readonly labels: readonly { readonly name: string }[] | null
}

/** The first hundred open issues of a project's repository on GitHub. */
export const githubIssues = async (folder: string): Promise<readonly TrackerIssue[]> => {
  const args = ['issue', 'list', '--state', 'open', '--limit', '100']
  const issues = await ghJson<readonly Issue[]>(
    await root(folder),
    args,
    'number,title,body,url,labels',
    30_000,
  )
  return issues.map(({ body, labels, ...issue }) => ({
    ...issue,
    body: body ?? '',
    labels: (labels ?? []).map(label => label.name),
  }))
}
