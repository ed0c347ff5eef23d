import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** Begins with the test files that take longest, so that no processor waits for the last of them in the end. */
export function longestFirst(names: readonly string[]): typeof BaseSequencer {
  const isLong = ({ moduleId }: TestSpecification) => names.some((name) => moduleId.endsWith(`/${name}.test.ts`))
  return class extends BaseSequencer {
    override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
      const sorted = await super.sort(files)
      return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))]
    }
  }
}
