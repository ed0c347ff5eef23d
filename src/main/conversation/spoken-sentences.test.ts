import { expect, test } from 'vitest'
import { splitFinishedText } from './spoken-sentences.ts'

test('what a model has laid out for the eye is spoken like a text', () => {
  const answer = `## Plans

1. **Run** 3.5 miles. Then [rest](https://example.org/a.b).
2. Eat

| Day | Place |
|-----|:-----:|
| Monday | Park |

---
\`\`\`js
run()
\`\`\`
- Sleep!`
  expect(splitFinishedText(answer)).toEqual([
    'Plans',
    '1, Run 3.5 miles.',
    'Then rest.',
    '2, Eat',
    'Day, Place',
    'Monday, Park',
    'run()',
    'Sleep!',
  ])
})
