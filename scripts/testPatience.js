/** How long a test waits for what it wants to see. A busy computer can take minutes for what is a moment on a quiet one. */
export const PATIENCE_MS = 300_000
