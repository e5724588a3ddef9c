/** The product's name and every identifier made from it. Renaming the product happens in brand.json. */
import brand from './brand.json'

/** The product as people see it. */
export const PRODUCT_NAME = brand.productName

/** The lowercase id: user-data folder, storage keys, branches, temporary folders. */
export const PRODUCT_ID = brand.productId

/** The per-project data folder, and the one in the home folder that holds card worktrees. */
export const DATA_FOLDER = brand.dataFolder

/** The private scheme by which the window reaches local files. */
export const FILE_SCHEME = `${PRODUCT_ID}-file`

/** The built-in browser's session; "persist:" marks one that is kept on disk. */
export const BROWSER_PARTITION = `persist:${PRODUCT_ID}-browser`

/** The names used before the rename; what lies under them is moved when it is first met. */
export const LEGACY_PRODUCT_ID = 'brennick'
export const LEGACY_DATA_FOLDER = '.brennick'

/** The built-in browser's session of one project, so that its sign-ins stay in that project. */
export const browserPartition = (projectId: string): string =>
  `${BROWSER_PARTITION}-${projectId.replace(/[^A-Za-z0-9_-]/g, '')}`

/** The start page of every project's browser: a search engine, which takes searches at its "/search". */
export const HOME_URL = 'https://www.google.com/'
