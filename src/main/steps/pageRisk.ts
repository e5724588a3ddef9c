/** What a click or typing in the agents' browser would do that needs the person. */
import { isRecord, isText } from '../../shared/basics/shapes'
import { webAddress } from '../../shared/permissions/webHosts'
import { searchRisk } from './addressContents'
import type { Allowance } from './commandLine/allowance'
import type { RiskFinding, StepInput, StepScene } from './scene'

/** Judges typing into the field that a selector names, on the page that the caller adds to the input. */
export const typingRisk = (
  { selector, submit, page, text }: StepInput,
  scene: StepScene,
): RiskFinding | undefined => {
  const field = textOf(selector)
  scene.allowance.spend('programCharacter', field.length)
  const site = checkoutSite(page)
  if (site) return { risk: 'spend', ...(field && { target: field }), page: site }
  if (/password|passwd|otp|login|sign.?in|one.?time/i.test(field)) return { risk: 'signin' }
  const isSearch = /search|query|\[name=(["']?)q\1\]|#q(?![\w-])/i.test(field)
  if (!isSearch || submit) return { risk: 'form' }
  return isRecord(page) ? searchRisk(textOf(text), textOf(page.url), scene) : undefined
}

/** Judges a click on what a text or a selector names. The caller adds the words on what it `hits`. */
export const clickRisk = (
  { target, hits, page }: StepInput,
  allowance: Allowance,
): RiskFinding | undefined => {
  const button = textOf(target)
  allowance.spend('programCharacter', button.length)
  const site = checkoutSite(page)
  if (site) return { risk: 'spend', ...(button && { target: button }), page: site }
  for (const [risk, words] of BUTTONS) {
    const target = [button, textOf(hits)].find(text => words.test(text))
    if (target) return { risk, target }
  }
  return undefined
}

const BUTTONS: readonly (readonly [risk: RiskFinding['risk'], words: RegExp])[] = [
  [
    'spend',
    /\b(?:buy|pay|purchase|check ?out|place order|order now|subscribe|upgrade|add to cart|donate)\b/i,
  ],
  ['signin', /\b(?:sign ?in|log ?in|continue with (?:google|apple)|authori[sz]e)\b/i],
  ['send', /\b(?:send|post|publish|submit|reply|tweet|share)\b/i],
]

/** The site of a page on which things are paid for; nothing for any other page. */
const checkoutSite = (page: unknown): string | undefined => {
  if (!isRecord(page)) return undefined
  const [url, title] = [textOf(page.url), textOf(page.title)]
  if (page.cardFields !== true && !CHECKOUT.test(`${url} ${title}`)) return undefined
  return webAddress(url)?.hostname.replace(/^www\./, '') || 'this site'
}

const CHECKOUT = /checkout|payment|billing|\bcart\b|basket|\border\b|purchase|\bpay\b/i

const textOf = (value: unknown) => (isText(value) ? value : '')
