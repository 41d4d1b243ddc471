/**
 * The models that `npm start` fetches, each by a revision that never changes. None is ever packaged: people get them
 * from where their makers put them, under their licences.
 */
export const MODELS = {
  /** Tells who says what in a meeting. NVIDIA made it, and asks to be named. */
  voicePrints: {
    name: 'nemo-en-titanet-small',
    what: 'speakers told apart in meetings',
    address: 'https://huggingface.co/csukuangfj/speaker-embedding-models/resolve/main',
    files: [
      {
        name: 'nemo_en_titanet_small.onnx',
        bytes: 40_257_283,
        sha256: 'ad4a1802485d8b34c722d2a9d04249662f2ece5d28a7a039063ca22f515a789e',
      },
    ],
  },
  /** Hears forty languages while somebody speaks. */
  speech: {
    name: 'sherpa-onnx-nemotron-3.5-asr-streaming-0.6b-560ms-int8-2026-06-11',
    what: 'speech in many languages',
    address:
      'https://huggingface.co/csukuangfj2/sherpa-onnx-nemotron-3.5-asr-streaming-0.6b-560ms-int8-2026-06-11/resolve/ab43d895f5985b1bbab8b6eac8607fcdc05343f3',
    files: [
      {
        name: 'tokens.txt',
        bytes: 131_440,
        sha256: '729cc103155bafa785f9cd45746cd41cabe97eab7182fc04d594129587958f8a',
      },
      {
        name: 'joiner.int8.onnx',
        bytes: 9_504_438,
        sha256: '4101c7c679a0bc30483794b27a059e34e79232aa2068d78d51231a22c8b0d7ce',
      },
      {
        name: 'decoder.int8.onnx',
        bytes: 14_978_075,
        sha256: '19f9c98fc6d0a2c33a65a43b36fdb2e914c26c0aa9764be3aebc502a1e982fb0',
      },
      {
        name: 'encoder.int8.onnx',
        bytes: 657_601_403,
        sha256: '012e9321373af99021415e0b0eb3ec827b4be3153be6f30d9b448fe65e896e68',
      },
    ],
  },
}
