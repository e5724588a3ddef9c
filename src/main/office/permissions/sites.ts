/** The sites that agents may open, and those they may send something to, without asking. */
import { registrableDomain } from '../../../shared/basics/registrableDomain'
import { hasWords } from '../../../shared/basics/words'
import { isText } from '../../../shared/basics/shapes'
import { urlHost, webAddress } from '../../../shared/permissions/webHosts'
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

  /** Whether an agent may open a site: the person opened or allowed it, or the browser shows it now. */
  trustsHost(this: Office, host: string): boolean {
    // People paste whole addresses into that list.
    const allowed = this.settings.browserAllowedDomains.map(site => webAddress(site)?.hostname ?? site)
    const open = [...allowed, this.browser.currentHost() ?? '']
    return this.usesSite(host) || open.some(site => registrableDomain(site) === registrableDomain(host))
  },

  /**
   * Whether an agent may send something to a site: the person opened it. Leave to read there, which was given for one
   * harmless page, is none, and an agent could open any page itself first.
   */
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

  /** Lets all agents open a site from now on, and those that wait for just that. */
  allowDomain(this: Office, host: string): void {
    const domain = registrableDomain(host)
    const { browserAllowedDomains } = this.settings
    if (browserAllowedDomains.includes(domain)) return
    this.keepAllowed({ browserAllowedDomains: [...browserAllowedDomains, domain] })
    for (const { request } of this.permissions.values()) {
      const waitsFor = request.risk ? undefined : urlHost(request.toolName, request.input)
      if (waitsFor && registrableDomain(waitsFor) === domain)
        this.decidePermission(request.id, { allow: true })
    }
  },
}
