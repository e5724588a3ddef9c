/*
 * Asks the engine for a card's preview over a single request channel.
 */
import { request } from './socket'

export const previewApi = {
  cardPreview: request('preview:card'),
}
