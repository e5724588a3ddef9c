/** What the agents' browser runs inside a page. A page can answer whatever it likes, so every answer is checked. */
import { isRecord, isText } from '../../shared/basics/shapes'

/** What the judgement of a step goes by. `button` has the words on what a click would hit. */
export type Sight = { readonly href: string; readonly cardFields: boolean; readonly button: string }

/**
 * Without a target the key is missing from the JSON, so inside the page `target` is undefined:
 * nothing is searched for and `button` comes back empty. That is how the page is judged before
 * typing, which names no target.
 */
export const lookScript = (target?: string): string => script('return look(target)', { target })

/**
 * Copies the three fields one by one, so nothing else that a page adds travels on. Only a plain
 * `true` counts for `cardFields`. An answer without text for `href` or `button` gives undefined,
 * and `refreshPage` then keeps its last result about cards.
 */
export const sightOf = (answer: unknown): Sight | undefined =>
  isRecord(answer) && isText(answer.href) && isText(answer.button)
    ? { href: answer.href, cardFields: answer.cardFields === true, button: answer.button }
    : undefined

/**
 * The 80 links are taken before those without words are dropped, so a page whose first 80 links
 * are bare icons lists none. The links come last and are the first to go when the whole is cut at
 * a million characters. The doubled backslashes leave an escape in the script, where a real line
 * break would end the quoted string.
 */
export const READ_SCRIPT = `(() => {
  const links = [...document.links]
    .slice(0, 80)
    .map(link => [(link.innerText?.trim() || link.ariaLabel || '').trim().slice(0, 80), link.href])
    .flatMap(([text, href]) => (text ? '- ' + text + ' -> ' + href : []))
  return ((document.body?.innerText ?? '') + '\\n\\nLinks:\\n' + links.join('\\n')).slice(0, 1e6)
})()`

/** Both act only on the page as it was judged, and look in the same breath. They answer `report` or `refused`. */
export const clickScript = (target: string, judged: Sight | undefined): string =>
  script(
    `if (hasChanged(target, judged)) return { refused: 'changed' }
    const element = find(target)
    if (!element) return { report: 'No element matched ' + target }
    if (isDisabled(element)) return { refused: 'disabled' }
    const report = 'Clicked ' + element.localName + ': ' + textOf(element).slice(0, 80)
    element.scrollIntoView({ block: 'center' })
    if (element.click) element.click()
    else element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
    return { report }`,
    { target, judged },
  )

/**
 * Takes a CSS selector only, while a click also finds its element by its words. `judged` is the
 * look made without a target, so `button` is empty both times and only a new address or newly
 * found card fields refuse the step. The setter has to come from the field's own kind, as that of
 * an input throws on a textarea. The text replaces what the field held. A field outside a form has
 * nothing to submit, so it gets an Enter key press instead.
 */
export const typeScript = (
  selector: string,
  text: string,
  submit: boolean,
  judged: Sight | undefined,
): string =>
  script(
    `if (hasChanged(undefined, judged)) return { refused: 'changed' }
    const field = document.querySelector(selector)
    if (!field) return { report: 'No element matched ' + selector }
    const kind = [HTMLInputElement, HTMLTextAreaElement].find(kind => field instanceof kind)
    if (!kind) return { refused: 'noField' }
    if (isDisabled(field)) return { refused: 'disabled' }
    field.focus()
    // Frameworks put a setter of their own on the element, and take what goes through it for their own doing.
    Object.getOwnPropertyDescriptor(kind.prototype, 'value').set.call(field, text)
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
    if (submit && field.form) field.form.requestSubmit()
    else if (submit) field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', keyCode: 13, bubbles: true }))
    return { report: 'Typed into ' + selector }`,
    { selector, text, submit, judged },
  )

/** The values reach the page as JSON, under their names. */
const script = (body: string, values: Readonly<Record<string, unknown>>): string =>
  `(({ ${Object.keys(values).join(', ')} }) => {${HELPERS}\n${body}\n})(${JSON.stringify(values)})`

/**
 * Tested on a field's name, id, placeholder and labels joined by spaces, so one match in any of
 * them is enough: "cardNumber" fits `card.?num`, and "MM / YY" fits `mm *\/ *yy`. Its source is
 * pasted into `HELPERS` as the module loads, so it has to be declared above that.
 */
const CARD_FIELD =
  /card.?num|cc-?num|credit.?card|expir|exp.?(?:date|month|year)|mm *\/ *yy|\bcvc\b|\bcvv|security.?code/i
/**
 * Card fields often sit in a frame from another site, whose contents the page's scripts can't
 * read, so the frame is told by its address, title and name. A frame that appears after the
 * judgement turns `cardFields` from false to true, and the step is refused. One that goes away
 * doesn't stop it.
 */
const CARD_FRAME = /braintree|adyen|squareup|card|payment|js\.stripe\.com|paypal\.com|checkout\.com/i

/** Only a button's value is its text: that of any other input is what somebody typed, a password perhaps. */
const HELPERS = `
  const all = selector => [...document.querySelectorAll(selector)]
  const said = (element, names) => names.map(name => element.getAttribute(name) ?? '').join(' ')
  const isButton = element => ['submit', 'button', 'reset'].includes(element.type)
  const textOf = element =>
    ((element.localName === 'input' ? isButton(element) && element.value : element.innerText) || '').trim()
  const isDisabled = element => element.closest(':disabled, [aria-disabled="true"]') !== null
  const CLICKABLE = 'a, button, [role="button"], input[type="submit"], summary, label'
  const find = target => {
    try {
      const selected = document.querySelector(target)
      if (selected) return selected
    } catch {}
    const words = target.trim().toLowerCase()
    const texts = all(words ? CLICKABLE : ':not(*)').map(element => [element, textOf(element).toLowerCase()])
    return (texts.find(([, text]) => text === words) ?? texts.find(([, text]) => text.includes(words)))?.[0]
  }
  const labelOf = element =>
    element.ariaLabel || element.alt || element.querySelector('img[alt]')?.alt || element.title || ''
  const look = target => {
    const found = target === undefined ? undefined : find(target)
    const hit = found && (found.closest(CLICKABLE) ?? found)
    const FIELD_NAMES = ['name', 'id', 'placeholder', 'aria-label', 'data-elements-stable-field-name']
    return {
      href: location.href,
      button: hit ? String(textOf(hit) || labelOf(hit)).slice(0, 200) : '',
      cardFields:
        all('input, select').some(
          field => /^cc-/i.test(said(field, ['autocomplete'])) || ${CARD_FIELD}.test(said(field, FIELD_NAMES)),
        ) || all('iframe').some(frame => ${CARD_FRAME}.test(said(frame, ['src', 'title', 'name']))),
    }
  }
  const hasChanged = (target, judged) => {
    const now = look(target)
    return judged && (now.href !== judged.href || now.button !== judged.button || now.cardFields > judged.cardFields)
  }`
