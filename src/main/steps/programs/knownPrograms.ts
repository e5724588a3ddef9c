/** Programs that many checks know by their names. */

/** The programs that make web requests. */
export const WEB_CLIENTS = /^(?:curl|wget|https?|xh)$/

/** The programs that only look, as a rule. */
export const LOOK: ReadonlySet<string> = new Set(
  'ls cat head tail grep rg egrep fgrep wc find tree file stat du pwd echo printf sort uniq diff cmp which date basename dirname realpath jq cut tr column less more test [ true cd sleep md5 shasum'.split(
    ' ',
  ),
)
