/** How each part is bundled. */
import react from '@vitejs/plugin-react'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { contentPolicy } from './contentPolicy.js'
import { leanPackages } from './leanPackages.js'
import { BUNDLED } from './licenses.js'
import { PROJECT } from './parts.js'

/** Packages that can't be bundled: those with native code or with other files that they look for beside their own. */
const STAY_ON_DISK = [
  '@anthropic-ai/claude-agent-sdk',
  '@lydell/node-pty',
  '@napi-rs/keyring',
  '@octokit/graphql-schema',
  '@vscode/ripgrep',
]

/** @satisfies {import('vite').InlineConfig} */
const common = {
  configFile: false,
  envDir: false,
  logLevel: 'warn',
  define: { 'import.meta.env.VITE_SYSTEM': JSON.stringify(process.platform) },
}

/** The bundler warns when its plugins take long, as those that read every file do. */
const QUIET = { checks: { pluginTimings: false } }

/** @satisfies {import('vite').BuildOptions} */
const commonBuild = {
  rolldownOptions: QUIET,
  // A running app may still load the parts of an earlier build.
  emptyOutDir: false,
  sourcemap: true,
  reportCompressedSize: false,
  chunkSizeWarningLimit: Infinity,
}

/**
 * Bundles code that runs in Node, with its packages: a start that reads few files is a quick one.
 *
 * @param {string | Record<string, string>} input
 * @param {string} folder
 * @returns {import('vite').InlineConfig}
 */
export const nodeBundle = (input, folder) => ({
  ...common,
  root: PROJECT,
  publicDir: false,
  plugins: [leanPackages],
  ssr: { noExternal: true, external: STAY_ON_DISK },
  build: {
    ...commonBuild,
    license: { fileName: BUNDLED },
    ssr: true,
    outDir: join(PROJECT, folder),
    target: 'node20.19',
    minify: false,
    rolldownOptions: {
      ...QUIET,
      input,
      output: {
        entryFileNames: '[name].js',
        chunkFileNames: 'chunks/[name]-[hash].js',
        // Less text to read at every start; names stay, for readable stacks.
        minify: { compress: false, mangle: false, codegen: { removeWhitespace: true } },
        // Node reads the map at every start, too. The sources lie in the project.
        sourcemapExcludeSources: true,
      },
    },
  },
})

export const engineBundle = nodeBundle({ index: join(PROJECT, 'src/main/index.ts') }, 'out/main')

const ENTITIES = 'decode-named-character-reference'

/** Fonts come from this computer within moments: no other face should flash up meanwhile. */
const waitForFonts = {
  postcssPlugin: 'halvo:wait-for-fonts',
  Declaration: {
    /** @param {{ value: string }} display */
    'font-display': display => {
      display.value = 'block'
    },
  },
}

/** @satisfies {import('vite').InlineConfig} */
export const windowBundle = {
  ...common,
  root: join(PROJECT, 'src/window'),
  plugins: [leanPackages, react(), contentPolicy()],
  // Its version for browsers needs a page, and the parser also runs in a worker.
  resolve: { alias: { [ENTITIES]: fileURLToPath(import.meta.resolve(ENTITIES)) } },
  worker: { format: 'es', plugins: () => [leanPackages], rolldownOptions: QUIET },
  css: { postcss: { plugins: [waitForFonts] } },
  build: {
    ...commonBuild,
    license: { fileName: BUNDLED },
    // The page's policy allows no fonts, films or scripts in data addresses.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    // Code that screens share with the start would else come in a hundred small files, each with a request of its own.
    rolldownOptions: {
      ...QUIET,
      output: { codeSplitting: { groups: [{ name: 'start', tags: ['$initial'] }] } },
    },
  },
}

/** @satisfies {import('vite').InlineConfig} */
export const bridgeBundle = {
  ...common,
  root: PROJECT,
  publicDir: false,
  build: {
    ...commonBuild,
    rolldownOptions: {
      input: join(PROJECT, 'src/bridge/index.ts'),
      output: { format: 'iife', entryFileNames: 'bridge.js' },
    },
  },
}
