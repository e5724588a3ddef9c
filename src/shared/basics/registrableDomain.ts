import { getDomain } from 'tldts'

/**
 * The domain that a host's owner registered: example.co.uk for shop.example.co.uk. Of hosting services, each customer's
 * part is a domain of its own. A host without such a domain, as localhost, stands for itself.
 */
export const registrableDomain = (host: string): string => {
  const name = host.toLowerCase().replace(/\.$/, '')
  return getDomain(name, { allowPrivateDomains: true, extractHostname: false }) ?? name
}
