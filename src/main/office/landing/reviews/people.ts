/** Reviews by people. Each hears once that a card has come to them, however long it stays in Review. */
import { sameValue } from '../../../../shared/basics/sameValue'
import { sameName } from '../../../../shared/basics/words'
import type { BoardCard } from '../../../../shared/board/board'
import { awaitingPerson, type MyReviews, needsMyReview, type Person } from '../../../../shared/board/people'
import { landsWithParent } from '../../../../shared/landing/outcome'
import type { TeamMember } from '../../../../shared/server/teamServer'
import type { Office } from '../../office'
import { callPerson, tellLead } from '../telling'

export const peopleMethods = {
  /** The project's people with their accounts, and then the other members of its team. */
  people(this: Office): readonly Person[] {
    const members = this.teamPeople
    const listed = this.settings.people.map(person => {
      const userId = person.userId ?? members.find(({ name }) => sameName(name, person.name))?.userId
      return userId ? { ...person, userId } : person
    })
    const others = members.filter(({ name, userId }) =>
      listed.every(person => person.userId !== userId && !sameName(person.name, name)),
    )
    return [...listed, ...others.map(({ name, userId }) => ({ name, userId }))]
  },

  /** By what the engine and the window know which cards wait for the review of the person at this computer. */
  myReviews(this: Office): MyReviews {
    const { reviewMode, reviewDefault } = this.settings
    const rules = { reviewMode, reviewDefault }
    if (!this.isShared()) return { ...rules, people: [], alone: true }
    const userId = this.sync?.userId
    return { ...rules, userId, people: userId ? this.people().filter(one => one.userId === userId) : [] }
  },

  setTeamMembers(this: Office, members: readonly Pick<TeamMember, 'name' | 'userId'>[]): void {
    if (sameValue(members, this.teamPeople)) return
    this.teamPeople = members
    // Whoever reads the settings gets these people with them.
    this.settingsRev += 1
    this.notifyMyReviews()
    this.emitSnapshot()
  },

  /** Tells the person whose review a card waits for. */
  messageReviewer(this: Office, cardId: string): void {
    this.forgetLeftReview()
    const card = this.board.get(cardId)
    const asked = card && awaitingPerson(card, this.settings)
    if (!card || !asked) return
    // The settings on their computer may name somebody else.
    if (this.isShared() && !card.reviewer)
      this.saveCard({ id: cardId, reviewer: this.settings.reviewDefault })
    if (this.state.reviewAsked.includes(cardId)) return
    if (needsMyReview(card, this.myReviews())) return this.notifyMyReviews()
    const { name = asked, userId } = this.people().find(person => sameName(person.name, asked)) ?? {}
    this.markAsked(cardId)
    const { title } = card
    const isSent = this.sync !== undefined
    if (isSent) this.emit({ type: 'review_request', name, userId, cardId, title })
    tellLead(this, 'info', `“${title}” is in Review for ${name}.${isSent ? ' Sending them a message.' : ''}`)
  },

  /** Calls the person at this computer to the cards that have come to them. Every save asks, and names the cards it changed. */
  notifyMyReviews(this: Office, changed?: readonly BoardCard[]): void {
    const hasLeft = ({ id, column }: BoardCard): boolean =>
      column !== 'review' && this.state.reviewAsked.includes(id)
    if (!changed || changed.some(hasLeft)) this.forgetLeftReview()
    const cards = changed?.filter(({ column }) => column === 'review') ?? this.board.inColumn('review')
    if (!cards.length) return
    const mine = this.myReviews()
    for (const card of cards) {
      if (!needsMyReview(card, mine) || this.state.reviewAsked.includes(card.id)) continue
      this.markAsked(card.id)
      callPerson(this, card, `Review: ${card.title}`)
      // The reviewer may be somebody whom only the person can tell.
      if (mine.alone)
        tellLead(this, 'info', `“${card.title}” is in Review for ${awaitingPerson(card, mine)}.`)
    }
  },

  /** Calls the person to work that lands only with their approval. Their other computers hear of that with the card. */
  askOwner(this: Office, { id }: BoardCard, text: string): void {
    const card = this.board.get(id)
    if (!card) return
    this.forgetLeftReview()
    if (!this.state.reviewAsked.includes(id)) this.markAsked(id)
    const isDecidedHere = !landsWithParent(card, this.state.worktrees)
    if (card.report && isDecidedHere) this.saveCard({ id, report: { ...card.report, asks: true } })
    callPerson(this, card, text)
  },

  /** Approved work may take days to land, in which it would go on asking on the person's other computers. */
  endAsking(this: Office, id: string): void {
    const { report } = this.board.get(id) ?? {}
    if (!report?.asks) return
    const { asks: _, ...silent } = report
    this.saveCard({ id, report: silent })
  },

  markAsked(this: Office, cardId: string): void {
    this.state.reviewAsked = [...this.state.reviewAsked, cardId]
    this.persist()
  },

  /** A card that comes back to Review is announced again. */
  forgetLeftReview(this: Office): void {
    const { reviewAsked } = this.state
    const staying = reviewAsked.filter(id => this.board.get(id)?.column === 'review')
    if (staying.length === reviewAsked.length) return
    this.state.reviewAsked = staying
    this.persist()
  },

  reviewerUnreachable(this: Office, title: string, name: string): void {
    const text = `Couldn't message ${name} about “${title}”: they aren't on the team server. Let them know it's ready for review.`
    tellLead(this, 'error', text)
  },
}
