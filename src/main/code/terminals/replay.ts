/** The end of what a shell printed, for a window that shows it later. */
export class Replay {
  #pieces: string[] = []
  #length = 0

  add(text: string): void {
    this.#pieces.push(text)
    this.#length += text.length
    // Seldom, since it copies all that is kept.
    if (this.#length > 4 * MOST_KEPT) this.text()
  }

  text(): string {
    const text = this.#pieces.join('').slice(-MOST_KEPT)
    this.#pieces = [text]
    this.#length = text.length
    return text
  }
}

const MOST_KEPT = 262_144
