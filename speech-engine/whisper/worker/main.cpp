/**
 * Holds one Whisper model. Reads the model's path and then one job after the other from standard
 * input, and answers each with a line of JSON, as `worker-process.ts` reads it.
 */
#include <ggml-alloc.h>
#include <ggml-backend.h>
#include <whisper.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <memory>
#include <string>
#include <vector>

#ifdef _WIN32
#include <fcntl.h>
#include <io.h>
#endif

struct Header {
  int32_t threads, context, languageBytes, promptBytes, soundBytes;
};

struct Job {
  int32_t threads, context;
  std::string language, prompt;
  std::vector<float> sound;
  std::atomic<bool> isCalledOff{false};
};

/** Without its reader this program has no purpose, and an orderly exit would wait for the job that runs. */
static void read(void *into, size_t bytes) {
  if (fread(into, 1, bytes, stdin) < bytes) std::_Exit(0);
}

static std::string readText(size_t bytes) {
  std::string text(bytes, '\0');
  read(text.data(), bytes);
  return text;
}

static void write(const std::string &line) {
  fputs((line + "\n").c_str(), stdout);
  fflush(stdout);
}

static std::string quoted(const char *text) {
  std::string result = "\"";
  for (; *text; text++) {
    char code[8];
    snprintf(code, sizeof code, "\\u%04x", *text);
    const bool isPlain = (unsigned char)*text >= ' ' && *text != '"' && *text != '\\';
    result += isPlain ? std::string(1, *text) : code;
  }
  return result + '"';
}

/** JSON knows no infinity. */
static std::string number(double value) {
  return std::isfinite(value) ? std::to_string(value) : "null";
}

/** `worker-process.ts` knows it. */
static const int UNREADABLE = 3;

/**
 * Whisper notices the end of a file only after the three numbers that would begin another part. Anywhere else
 * it goes on with what happens to be in memory, and may never come to an end.
 */
static const int READS_BEHIND_END = 3;
static int readsBehindEnd = 0;

/** Whisper's own way to open a file knows no Korean folders on Windows. */
static whisper_context *load(const std::string &path) {
  std::ifstream file(std::filesystem::u8path(path), std::ios::binary);
  if (!file) return nullptr;
  whisper_model_loader loader = {
      &file,
      [](void *from, void *into, size_t bytes) -> size_t {
        const size_t got = static_cast<std::ifstream *>(from)->read(static_cast<char *>(into), bytes).gcount();
        if (got < bytes && (got > 0 || ++readsBehindEnd > READS_BEHIND_END)) std::_Exit(UNREADABLE);
        return got;
      },
      [](void *from) { return static_cast<std::ifstream *>(from)->eof(); },
      [](void *) {},
  };
  return whisper_init_with_params(&loader, whisper_context_default_params());
}

static std::string segment(whisper_context *model, int index) {
  double logprob = 0;
  int words = 0;
  for (int token = 0; token < whisper_full_n_tokens(model, index); token++) {
    const auto data = whisper_full_get_token_data(model, index, token);
    if (data.id >= whisper_token_eot(model)) continue;
    logprob += data.plog;
    words++;
  }
  // Whisper counts in hundredths of a second.
  return "{\"text\":" + quoted(whisper_full_get_segment_text(model, index)) +
         ",\"t0\":" + std::to_string(whisper_full_get_segment_t0(model, index) * 10) +
         ",\"t1\":" + std::to_string(whisper_full_get_segment_t1(model, index) * 10) +
         ",\"logprob\":" + number(words ? logprob / words : 0) + "}";
}

/** How likely one token is to come after the mark of a start, over the sound that was encoded last. */
static double likelihood(whisper_context *model, whisper_token token) {
  const float *logits = whisper_get_logits(model);
  const int count = whisper_n_vocab(model);
  const float largest = *std::max_element(logits, logits + count);
  double sum = 0;
  for (int other = 0; other < count; other++) sum += std::exp(logits[other] - largest);
  return std::exp(logits[token] - largest) / sum;
}

static std::string hear(whisper_context *model, Job &job) {
  const std::string failed = "{}";
  auto options = whisper_full_default_params(WHISPER_SAMPLING_GREEDY);
  options.n_threads = job.threads;
  options.audio_ctx = job.context;
  options.initial_prompt = job.prompt.c_str();
  options.print_progress = false;
  options.abort_callback = [](void *called) { return static_cast<Job *>(called)->isCalledOff.load(); };
  options.abort_callback_user_data = &job;

  std::string language = job.language;
  double certainty = NAN;
  if (language == "auto") {
    // Whisper's own way listens to as much as for the job before this one. So it gets ready here, and stops.
    auto preparation = options;
    preparation.encoder_begin_callback = [](whisper_context *, whisper_state *, void *) { return false; };
    whisper_full(model, preparation, job.sound.data(), job.sound.size());
    std::vector<float> likelihoods(whisper_lang_max_id() + 1);
    const int found = whisper_lang_auto_detect(model, 0, job.threads, likelihoods.data());
    if (found < 0) return failed;
    language = whisper_lang_str(found);
    certainty = likelihoods[found];
  } else if (whisper_lang_id(language.c_str()) < 0) {
    return failed;
  }
  options.language = language.c_str();
  if (whisper_full(model, options, job.sound.data(), job.sound.size()) != 0) return failed;

  std::string segments;
  const int count = whisper_full_n_segments(model);
  for (int index = 0; index < count; index++) segments += (index ? "," : "") + segment(model, index);
  // The figure that Whisper gives for each segment is taken at a place where its models were never taught it.
  const whisper_token start = whisper_token_sot(model);
  const bool isWhole = job.sound.size() <= 30 * WHISPER_SAMPLE_RATE;
  const bool hasFigure = count && isWhole && whisper_decode(model, &start, 1, 0, job.threads) == 0;
  return "{\"language\":" + quoted(language.c_str()) + ",\"certainty\":" + number(certainty) +
         ",\"noSpeech\":" + number(hasFigure ? likelihood(model, whisper_token_nosp(model)) : NAN) +
         ",\"segments\":[" + segments + "]}";
}

/** Seconds for a product of the kind and size that Whisper's "small" takes its time with: the best of a few. */
static double measure(int threads) {
  ggml_backend_t processor = ggml_backend_init_by_type(GGML_BACKEND_DEVICE_TYPE_CPU, nullptr);
  if (!processor) return NAN;
  ggml_backend_reg_t library = ggml_backend_dev_backend_reg(ggml_backend_get_device(processor));
  const auto setThreads =
      (ggml_backend_set_n_threads_t)ggml_backend_reg_get_proc_address(library, "ggml_backend_set_n_threads");
  setThreads(processor, threads);
  ggml_context *context = ggml_init({ggml_graph_overhead() + 8 * ggml_tensor_overhead(), nullptr, true});
  ggml_tensor *weights = ggml_new_tensor_2d(context, GGML_TYPE_F16, 768, 3072);
  ggml_tensor *sound = ggml_new_tensor_2d(context, GGML_TYPE_F32, 768, 1000);
  ggml_cgraph *graph = ggml_new_graph(context);
  ggml_build_forward_expand(graph, ggml_mul_mat(context, weights, sound));
  ggml_backend_buffer_clear(ggml_backend_alloc_ctx_tensors(context, processor), 0);
  int64_t best = INT64_MAX;
  for (int round = 0; round < 20; round++) {
    const int64_t start = ggml_time_us();
    ggml_backend_graph_compute(processor, graph);
    best = std::min(best, ggml_time_us() - start);
  }
  return best / 1e6;
}

int main(int count, char **values) {
#ifdef _WIN32
  _setmode(_fileno(stdin), _O_BINARY);
#endif
  ggml_backend_load_all();
  if (count == 3 && std::string(values[1]) == "measure") {
    write(number(measure(atoi(values[2]))));
    return 0;
  }
  int32_t pathBytes;
  read(&pathBytes, sizeof pathBytes);
  whisper_context *model = load(readText(pathBytes));
  if (!model) return UNREADABLE;
  const bool hasCard = ggml_backend_dev_by_type(GGML_BACKEND_DEVICE_TYPE_GPU) ||
                       ggml_backend_dev_by_type(GGML_BACKEND_DEVICE_TYPE_IGPU);
  write(std::string("{\"usesGraphicsCard\":") + (hasCard ? "true}" : "false}"));

  std::shared_ptr<Job> job;
  std::future<void> hearing;
  for (;;) {
    Header header;
    read(&header, sizeof header);
    // Without sound, it calls off the job that runs.
    if (header.soundBytes == 0) {
      if (job) job->isCalledOff = true;
      continue;
    }
    job = std::make_shared<Job>();
    job->language = readText(header.languageBytes);
    job->prompt = readText(header.promptBytes);
    std::vector<int16_t> samples((header.soundBytes + 1) / 2);
    read(samples.data(), header.soundBytes);
    for (const int16_t sample : samples) job->sound.push_back(sample / 32768.0f);
    job->threads = header.threads;
    job->context = header.context;
    hearing = std::async(std::launch::async, [model, job] { write(hear(model, *job)); });
  }
}
