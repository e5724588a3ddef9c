/** Reviews by people. Each hears once that a card has come to them, however long it stays in Review. */
import { sameValue } from '../../../../shared/basics/sameValue'
import { sameName } from '../../../../shared/basics/words'
import type { BoardCard } from '../../../../shared/board/board'
import { awaitingPerson, type MyReviews, needsMyReview, type Person } from '../../../../shared/board/people'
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

  /** By what the window knows which cards wait for the signed-in person. */
  myReviews(this: Office): MyReviews | undefined {
    const userId = this.sync?.userId
    if (!userId || !this.isShared()) return undefined
    const { reviewMode, reviewDefault } = this.settings
    return { reviewMode, reviewDefault, userId, people: this.people().filter(one => one.userId === userId) }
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
    if (!card || !asked || this.state.reviewAsked.includes(cardId)) return
    const { name = asked, userId } = this.people().find(person => sameName(person.name, asked)) ?? {}
    if (userId && userId === this.sync?.userId) return this.notifyMyReviews()
    this.markAsked(cardId)
    const { title } = card
    // The backup of a project of one's own has nobody to write to.
    const isSent = this.sync !== undefined && this.isShared()
    if (isSent) this.emit({ type: 'review_request', name, userId, cardId, title })
    tellLead(this, 'info', `“${title}” is in Review for ${name}.${isSent ? ' Sending them a message.' : ''}`)
  },

  /** Calls the signed-in person to the cards that have come to them. Every save asks, and names the cards it changed. */
  notifyMyReviews(this: Office, changed?: readonly BoardCard[]): void {
    const hasLeft = ({ id, column }: BoardCard): boolean =>
      column !== 'review' && this.state.reviewAsked.includes(id)
    if (!changed || changed.some(hasLeft)) this.forgetLeftReview()
    const me = this.sync?.userId
    const cards = me
      ? (changed?.filter(({ column }) => column === 'review') ?? this.board.inColumn('review'))
      : []
    if (!cards.length) return
    const people = this.people()
    for (const card of cards) {
      if (!needsMyReview(card, this.settings, people, me) || this.state.reviewAsked.includes(card.id))
        continue
      this.markAsked(card.id)
      callPerson(this, card, `Review: ${card.title}`)
    }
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
