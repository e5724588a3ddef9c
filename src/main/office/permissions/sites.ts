/** The sites that agents may open, and those they may send something to, without asking. */
import { registrableDomain } from '../../../shared/basics/registrableDomain'
import { hasWords } from '../../../shared/basics/words'
import { isText } from '../../../shared/basics/shapes'
import { urlHost } from '../../../shared/permissions/webHosts'
import type { PageStep } from '../../browser/agentBrowser'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'

export const sitesMethods = {
  /** The name under which an agent holds the project's browser. */
  browserOwner(this: Office, { config }: LiveAgent): string {
    return `${this.folder}#${config.id}`
  },

  /** A call as the browser knows it, if it clicks or types. Whoever judges one has `refreshPage` look first. */
  pageStep(
    this: Office,
    agent: LiveAgent,
    tool: string,
    { target }: Readonly<Record<string, unknown>>,
  ): PageStep | undefined {
    const owner = this.browserOwner(agent)
    if (tool === 'mcp__browser__browser_type') return { owner }
    return tool === 'mcp__browser__browser_click'
      ? { owner, target: isText(target) ? target : '' }
      : undefined
  },

  /** Whether an agent may open a site: the business uses it, or its browser shows it now. */
  trustsHost(this: Office, host: string): boolean {
    const shown = this.browser.currentHost()
    return this.usesSite(host) || (!!shown && registrableDomain(shown) === registrableDomain(host))
  },

  /** Whether the person opened or allowed a site. An agent could open any page itself before it sends something there. */
  usesSite(this: Office, host: string): boolean {
    return this.browser.usesSite(host)
  },

  /** Whether the person has named a host in a chat here. */
  personWrote(this: Office, host: string): boolean {
    const said = [...this.agents.keys()].flatMap(id => this.chatOf(id).list)
    // What comes from the team's chat may be anybody's.
    return said.some(
      message =>
        message.kind === 'user' && !message.text.startsWith('From #') && hasWords(message.text, host),
    )
  },

  /** Allows a site for all agents from now on, and for those that wait to open it. */
  allowDomain(this: Office, host: string): void {
    const domain = registrableDomain(host)
    const { browserAllowedDomains } = this.settings
    if (browserAllowedDomains.includes(domain)) return
    this.keepAllowed({ browserAllowedDomains: [...browserAllowedDomains, domain] })
    for (const { request } of this.permissions.values()) {
      const waitsFor = urlHost(request.toolName, request.input)
      if (waitsFor && registrableDomain(waitsFor) === domain)
        this.decidePermission(request.id, { allow: true })
    }
  },
}
