/** The files that hold JavaScript or TypeScript. */
export const SCRIPT_FILE = /\.(?:[cm]?[jt]s|[jt]sx)$/
