/**
 * A day in a team that works by pull requests. Its main is protected, and two teammates never open the app: they review,
 * push, merge and close on GitHub.
 */
import { expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { waitsOnGitHub } from '../../../src/shared/landing/outcome'
import { openShop, REVIEWER_FILES } from '../../kit/branches'
import { standInGitHub } from '../../kit/github'

const RULES = { approvals: 1, checks: ['tests'], dismissStale: true }

test.runIf(hasPrograms('gh'))(
  'ten cards reach a protected main through GitHub alone, and the person hears only of what needs them',
  async () => {
    const settings = { workBranch: 'main', landing: 'pr', reviewMode: 'agent' } as const
    const shop = await openShop({ files: REVIEWER_FILES, settings })
    const github = await standInGitHub(shop)
    const { office } = shop
    github.protect('main', RULES)
    await shop.commit('Half an idea', { 'idea.md': 'Mine\n' })

    const rounds: string[] = []
    const work = async (id: string, text: string): Promise<void> => {
      rounds.push(id)
      await shop.run(id, { [`${id}.md`]: `${text}\n` })
      await shop.end(id)
      await shop.review(id, 'VERDICT: PASS')
    }
    const begin = (id: string, text = 'Done'): Promise<void> => {
      shop.start(id)
      return work(id, text)
    }
    const again = (id: string, note: string, text: string): Promise<void> => {
      office.decideReview(id, 'send_back', note)
      return work(id, text)
    }
    const numberOf = (id: string): number =>
      github.pulls.findLast(({ headRefName }) => headRefName === `halvo/${id}-${id}`)?.number ?? 0
    const look = async (): Promise<void> => {
      await office.lookAtPullRequests()
      await shop.quiet()
    }
    const approve = async (...ids: readonly string[]): Promise<void> => {
      for (const id of ids) {
        github.check(numberOf(id), 'tests', 'SUCCESS')
        github.review(numberOf(id), 'APPROVED')
      }
      await look()
    }
    const waiting = (id: string): string | undefined => waitsOnGitHub(shop.cardOf(id), office.state.worktrees)
    const calls = (): readonly string[] => shop.notices().map(text => text.replace("Couldn't merge: ", ''))

    // In the morning, reviewers take their time, and what merges first makes nobody's checks start anew.
    for (const id of ['menu', 'sign', 'hour', 'maps']) await begin(id)
    expect(waiting('menu')).toBe('Waits for its approval on GitHub')
    const heads = ['sign', 'hour', 'maps'].map(id => github.tipOf(`halvo/${id}-${id}`))
    await approve('menu')
    expect(shop.cardOf('menu').column).toBe('done')
    expect(['sign', 'hour', 'maps'].map(id => github.tipOf(`halvo/${id}-${id}`))).toEqual(heads)
    github.commit('halvo/hour-hour', { 'hour.md': 'Till 9\n' })
    github.update(numberOf('maps'))
    await approve('hour', 'maps')
    expect(calls()).toEqual([])

    // One fails its checks, which its agent mends; an approval of the first round doesn't count for the second.
    github.review(numberOf('sign'), 'APPROVED')
    github.check(numberOf('sign'), 'tests', 'FAILURE')
    await look()
    expect(shop.cardOf('sign').landError?.reason).toContain('its checks failed on GitHub')
    await again('sign', 'Have the tests pass', 'Fixed')
    await look()
    expect(waiting('sign')).toBe('Waits for its approval on GitHub')
    await approve('sign')
    expect(calls()).toEqual(['sign'])

    // The sign-in expires, and nothing takes another way to main.
    github.refuses = 401
    await begin('news')
    expect(shop.cardOf('news').landError?.reason).toContain('GitHub wants you to sign in again')
    github.refuses = undefined
    office.retryLandings(true)
    await shop.quiet()
    expect(waiting('news')).toBe('Waits for its approval on GitHub')
    github.merge(numberOf('news'))
    await look()
    expect(calls()).toEqual(['sign', 'news'])

    // A teammate asks for changes, and another one closes a pull request.
    await begin('faqs')
    github.review(numberOf('faqs'), 'CHANGES_REQUESTED', 'Shorter')
    await begin('blog')
    const closed = numberOf('blog')
    github.close(closed)
    await look()
    expect(shop.cardOf('faqs').landError?.reason).toContain('kim asked for changes on GitHub')
    expect(shop.cardOf('blog').landError?.reason).toContain('its pull request was closed on GitHub')
    await again('faqs', 'Shorter', 'Short')
    await again('blog', 'Without the poem', 'Prose')
    expect(numberOf('blog')).toBeGreaterThan(closed)
    await approve('faqs', 'blog')

    // In the evening there is a merge queue. What the person sends back leaves it.
    github.protect('main', { ...RULES, queue: true })
    for (const id of ['jobs', 'cake', 'teas']) await begin(id)
    await approve('jobs', 'cake', 'teas')
    expect(waiting('jobs')).toBe("Waits in GitHub's merge queue")
    office.decideReview('jobs', 'send_back', 'Two jobs')
    await office.holdOnGitHub('jobs')
    github.runQueue()
    await look()
    await work('jobs', 'Two')
    await approve('jobs')
    github.runQueue()
    await look()

    expect(office.board.list.map(({ id, column }) => (column === 'done' ? '' : id)).join('')).toBe('')
    expect(calls()).toEqual(['sign', 'news', 'faqs', 'blog'])
    expect(rounds).toHaveLength(14)
    const subjects = github.git('log', '--first-parent', '--format=%s', 'main').split('\n')
    expect(subjects.filter(subject => !/ \(#\d+\)$/.test(subject))).toEqual(['First commit'])
    expect(subjects).toHaveLength(11)
    expect(github.git('ls-tree', '--name-only', 'main')).not.toContain('idea.md')
    const texts = ['hour', 'sign', 'faqs', 'blog', 'jobs'].map(id => github.git('show', `main:${id}.md`))
    expect(texts).toEqual(['Till 9', 'Fixed', 'Short', 'Prose', 'Two'])
    expect(await shop.leftovers()).toEqual([])
  },
)
