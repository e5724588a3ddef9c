/** What the build writes into the code, as Vite does. Absent when a script runs unbuilt. */
interface ImportMeta {
  readonly env?: Readonly<Record<string, string | undefined>>
}
