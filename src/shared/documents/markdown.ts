/** How Markdown is read wherever it shows. One tilde says "about", as in "~$200 to (~$300)", and strikes nothing out. */
export const GITHUB_MARKS = { singleTilde: false } as const
