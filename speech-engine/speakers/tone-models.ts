/**
 * For tests: two models of a few kilobytes that tell speakers apart by the pitch of a tone. They have
 * the inputs, outputs and descriptions of real ones, so that everything but their knowledge is tested.
 */
type Field = [number: number, value: number | string | Uint8Array]

/** Protocol buffers, as ONNX files are. */
function message(...fields: Field[]): Buffer {
  return Buffer.concat(
    fields.map(([number, value]) => {
      if (typeof value === 'number') return Buffer.concat([varint(number << 3), varint(value)])
      const bytes = Buffer.from(value as Uint8Array)
      return Buffer.concat([varint((number << 3) | 2), varint(bytes.length), bytes])
    }),
  )
}

function varint(value: number): Buffer {
  const bytes: number[] = []
  for (; value > 127; value = Math.floor(value / 128)) bytes.push((value % 128) | 128)
  return Buffer.from([...bytes, value])
}

const FLOAT = 1
const INTEGERS = 7
const attribute = (name: string, ...values: number[]): Field => [
  5,
  message([1, name], ...values.map((value): Field => [8, value]), [20, INTEGERS]),
]
const node = (operation: string, inputs: string[], output: string, ...attributes: Field[]): Field => [
  1,
  message(...inputs.map((name): Field => [1, name]), [2, output], [4, operation], ...attributes),
]
const tensor = (name: string, sizes: number[], values: Float32Array): Field => [
  5,
  message(...sizes.map((size): Field => [1, size]), [2, FLOAT], [8, name], [9, Buffer.from(values.buffer)]),
]
const place = (number: number, name: string, ...sizes: (number | string)[]): Field => {
  const dimensions = sizes.map((size): Field => [1, message(typeof size === 'number' ? [1, size] : [2, size])])
  return [number, message([1, name], [2, message([1, message([1, FLOAT], [2, message(...dimensions)])])])]
}

function model(graph: Field[], description: Record<string, string | number>): Buffer {
  const properties = Object.entries(description).map(
    ([key, value]): Field => [14, message([1, key], [2, String(value)])],
  )
  return message([1, 8], [7, message(...graph, [2, 'test'])], [8, message([1, ''], [2, 13])], ...properties)
}

const CLASSES = 7
const [FIELD, SHIFT] = [991, 270]

/** Somebody speaks, always the first of its speakers, wherever it isn't silent. */
export function toneSegmentation(): Buffer {
  const weights = new Float32Array(CLASSES * FIELD).fill(1 / FIELD, FIELD, 2 * FIELD)
  const bias = Float32Array.from({ length: CLASSES }, (_, index) => [0.01, 0][index] ?? -1)
  return model(
    [
      node('Abs', ['x'], 'loudness'),
      node('Conv', ['loudness', 'weights', 'bias'], 'classes', attribute('strides', SHIFT)),
      node('Transpose', ['classes'], 'y', attribute('perm', 0, 2, 1)),
      tensor('weights', [CLASSES, 1, FIELD], weights),
      tensor('bias', [CLASSES], bias),
      place(11, 'x', 'N', 1, 'T'),
      place(12, 'y', 'N', 'frames', CLASSES),
    ],
    {
      ...{ num_speakers: 3, powerset_max_classes: 2, num_classes: CLASSES, sample_rate: 16_000, window_size: 160_000 },
      ...{ receptive_field_size: FIELD, receptive_field_shift: SHIFT, model_type: 'pyannote-segmentation-3.0' },
    },
  )
}

/** A voice is its average spectrum, whatever its loudness. */
export function toneEmbedding(): Buffer {
  return model(
    [
      node('ReduceMean', ['feats'], 'spectrum', attribute('axes', 1), [5, message([1, 'keepdims'], [3, 0], [20, 2])]),
      node('ReduceMean', ['spectrum'], 'level', attribute('axes', 1)),
      node('Sub', ['spectrum', 'level'], 'embs'),
      place(11, 'feats', 'N', 'T', 80),
      place(12, 'embs', 'N', 80),
    ],
    {
      ...{ framework: 'wespeaker', language: 'English', url: '', comment: '', sample_rate: 16_000, output_dim: 80 },
      ...{ normalize_samples: 1, feature_normalize_type: '' },
    },
  )
}
