/** Money and time where a rough figure says more than an exact one. */

export const roughDollars = (usd: number): string =>
  usd < 1 ? 'under $1' : `about $${Math.round(usd).toLocaleString('en-US')}`

const WORKING_DAY = 480

export const roughTime = (minutes: number): string => {
  if (minutes <= 0) return 'not sure yet'
  if (minutes < 20) return 'a few minutes'
  if (minutes < 45) return 'about half an hour'
  if (minutes < 90) return 'about an hour'
  if (minutes < 600) return `about ${Math.round(minutes / 60)} hours`
  const days = Math.round(minutes / WORKING_DAY)
  return days === 1 ? 'about a day' : `about ${days} days`
}
