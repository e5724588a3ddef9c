/**
 * Which computer runs a card that several started: the first of whom the team server heard. Until it has answered, the
 * team doesn't hear of the card from here, or the computer that has it would lose it.
 */
import type { BoardCard } from '../../shared/board/board'
import type { CardRun, OtherRun, SyncTarget } from '../office/board/sharing'

type Server = {
  /** Begins a run, or gives the cards of it that another computer has. Fails when the server is out of reach. */
  readonly begin: (run: CardRun) => Promise<readonly OtherRun[]>
  readonly cards: (ids: readonly string[]) => Promise<readonly BoardCard[]>
  /** What the cards here were made from, when both had the same. */
  readonly agreed: (ids: readonly string[]) => ReadonlyMap<string, BoardCard>
  readonly agree: (cards: readonly BoardCard[]) => void
}

export class CardRuns {
  private readonly server: Server
  private readonly target: Pick<SyncTarget, 'runs' | 'giveWay'>
  /** By task: what the server is asked just now, or that the run is this computer's. */
  private readonly known = new Map<string, Promise<readonly string[]> | 'ours'>()

  constructor(server: Server, target: CardRuns['target']) {
    this.server = server
    this.target = target
  }

  /** The cards whose run may still turn out to be another computer's. */
  undecided(): ReadonlySet<string> {
    return new Set(
      this.underWay().flatMap(({ taskId, cardIds }) => (this.known.get(taskId) === 'ours' ? [] : cardIds)),
    )
  }

  /** Asks about the runs that began here since, and gives the cards that are this computer's now. */
  async settle(): Promise<readonly string[]> {
    const asked = this.underWay().flatMap(run => {
      const known = this.known.get(run.taskId)
      if (known === 'ours') return []
      const answer = known ?? this.ask(run)
      this.known.set(run.taskId, answer)
      return answer
    })
    return (await Promise.all(asked)).flat()
  }

  /** While the server was away, others may have taken over what runs here. */
  async settleAnew(): Promise<void> {
    this.known.clear()
    await this.settle()
  }

  private async ask(run: CardRun): Promise<readonly string[]> {
    const { taskId, cardIds } = run
    try {
      const others = await this.server.begin(run)
      if (!others.length) {
        this.known.set(taskId, 'ours')
        return cardIds
      }
      // How they stand there comes live too, if it can't be read now.
      const cards = await this.server.cards(cardIds).catch(() => [])
      this.server.agree(this.target.giveWay(run, others, cards, this.server.agreed(cardIds)))
    } catch (error) {
      this.known.delete(taskId)
      throw error
    }
    return []
  }

  private underWay(): readonly CardRun[] {
    const runs = this.target.runs()
    const ids = new Set(runs.map(({ taskId }) => taskId))
    // The same task may begin once more.
    for (const id of this.known.keys()) if (!ids.has(id)) this.known.delete(id)
    return runs
  }
}
