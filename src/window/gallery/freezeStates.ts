const FROZEN = /:(hover|active|focus-visible)(?![\w-])/g

/**
 * Lets `data-state="hover"`, "active" or "focus-visible" stand for the pointer and the keyboard, so that
 * states can be seen beside each other. It widens the selectors of the loaded styles; the styles themselves
 * know nothing of it.
 */
export const freezeStates = (): void => {
  const freezeAll = (): void => {
    for (const sheet of document.styleSheets) freeze(sheet.cssRules)
  }
  freezeAll()
  new MutationObserver(freezeAll).observe(document.head, { childList: true, subtree: true })
}

const freeze = (rules: CSSRuleList): void => {
  for (const rule of rules) {
    if (rule instanceof CSSStyleRule && !rule.selectorText.includes('data-state')) {
      rule.selectorText = rule.selectorText.replaceAll(FROZEN, ":is($&, [data-state='$1'])")
    }
    if (rule instanceof CSSGroupingRule || rule instanceof CSSStyleRule) freeze(rule.cssRules)
  }
}
