/** What each part of the app is built from: folders and files of the project. */
export const SOURCES = {
  engine: ['src/main', 'src/shell', 'src/shared'],
  window: ['src/window', 'src/shared'],
  bridge: ['src/bridge', 'src/shared'],
}

/** What shapes every part; the version stands in package.json. */
export const COMMON = ['scripts/build', 'package.json', 'package-lock.json']

/** @param {string} name */
export const isTest = name => /\.test\.tsx?$/.test(name)
