/** Pages of other sites that the window shows. They run elsewhere, see `EmbeddedPage`. */
import { event, oneWay, request } from './socket'

const open = request('desktop:open-page')

export const embeddedPages = {
  /** Opens a page in a project's browser session and gives its id. */
  open: (partition: string, address?: string): Promise<string> =>
    open(partition, address, navigator.userAgent),
  tell: oneWay('desktop:to-page'),
  /** Hears about every page, by its id. */
  hear: event('desktop:from-page'),
}

/** The pages that an earlier page of the window had opened are of no use to this one. */
export const closeEarlierPages = oneWay('desktop:close-pages')
