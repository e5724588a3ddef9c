/*
 * Runs one pasted string through the replacement of raised and lowered numbers, which needs no
 * DOM.
 */
import { expect, it } from 'vitest'
import { withRaisedNumbers } from './pastedHtml'

// The span stays because tags inside are passed over; "th" is no number, so it only loses its sup.
it('keeps numbers raised and lowered that are pasted so', () => {
  const word = '3·10<sup><span lang=DE>−8</span></sup> m<SUP>2</SUP>, H<sub>2</sub>O on the 4<sup>th</sup>'
  expect(withRaisedNumbers(word)).toBe('3·10<span lang=DE>⁻⁸</span> m², H₂O on the 4th')
})
