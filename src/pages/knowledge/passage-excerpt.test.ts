import { expect, test } from 'vitest'
import { passageExcerpt } from './passage-excerpt.ts'

const passage = `turned within 45 days. The customer pays the postage.

## Business customers
They have 60 days to pay, and a named contact. ${'Their returns are collected free of charge. '.repeat(4)}`

test.each([
  ['How long can I return it? Within 45 days.', /^… within 45 days\. The customer pays .*charge\.\u00a0…$/],
  ['When do they pay? They have 60 days.', /^They have 60 days to pay, and a named contact\. Their .* are\u00a0…$/],
  ['월세', /^… within 45 days/],
])('of a passage, what answers "%s" is shown', (about, excerpt) => {
  expect(passageExcerpt(passage, about)).toMatch(excerpt)
})
