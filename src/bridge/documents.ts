/*
 * Puts document calls on their channels: requests settle once, while progress calls back until
 * unsubscribed. The path lookup comes from `page.ts`, which holds the file only until the answer.
 */
import { pathForFile } from './page'
import { event, request } from './socket'

export const documentsApi = {
  documentsUpload: request('documents:upload'),
  documentsList: request('documents:list'),
  documentsOpen: request('documents:open'),
  documentsDownload: request('documents:download'),
  documentsDelete: request('documents:delete'),
  documentsStorage: request('documents:storage'),
  documentsPreview: request('documents:preview'),
  documentsPathFor: pathForFile,
  onDocumentsProgress: event('documents:progress'),
}
