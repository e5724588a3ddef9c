/** The sites that agents may open, and those they may send something to, without asking. */
import { registrableDomain } from '../../../shared/basics/registrableDomain'
import { webAddress } from '../../../shared/permissions/webHosts'
import type { Office } from '../office'

export const sitesMethods = {
  /** Whether an agent may open a site: the business uses it, or its browser shows it now. */
  trustsHost(this: Office, host: string): boolean {
    const shown = webAddress(this.browser.pageFacts()?.url ?? '')?.hostname
    return this.usesSite(host) || (!!shown && registrableDomain(shown) === registrableDomain(host))
  },

  /** Whether the person opened or allowed a site. An agent could open any page itself before it sends something there. */
  usesSite(this: Office, host: string): boolean {
    const known = [...this.browser.userHosts, ...this.settings.browserAllowedDomains]
    const domain = registrableDomain(host)
    return known.some(site => registrableDomain(site) === domain)
  },

  /** Allows a site for all agents from now on. */
  allowDomain(this: Office, host: string): void {
    const domain = registrableDomain(host)
    const { browserAllowedDomains } = this.settings
    if (browserAllowedDomains.includes(domain)) return
    this.keepAllowed({ browserAllowedDomains: [...browserAllowedDomains, domain] })
  },
}
