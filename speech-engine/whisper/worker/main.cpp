/**
 * Holds one Whisper model. Reads the model's path and then one job after the other from standard
 * input, and answers each with a line of JSON, as `worker-process.ts` reads it.
 */
#include <ggml-backend.h>
#include <whisper.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <future>
#include <memory>
#include <set>
#include <string>
#include <vector>

#ifdef _WIN32
#include <fcntl.h>
#include <io.h>
#define NOMINMAX
#include <windows.h>
#endif

struct Header {
  int32_t threads, context, languageBytes, promptBytes, soundBytes;
};

struct Job {
  int32_t threads, context;
  std::string language, prompt;
  std::vector<float> sound;
  std::vector<whisper_token> foreign;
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

static const char *const FAILED = "{}";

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
  auto settings = whisper_context_default_params();
  // With it the decoder also reads the margin behind the sound, where an earlier recording has left its own.
  settings.flash_attn = false;
  return whisper_init_with_params(&loader, settings);
}

/** What this program has taken of all processors together. */
static double processorMs() {
#ifdef _WIN32
  FILETIME start, end, system, user;
  GetProcessTimes(GetCurrentProcess(), &start, &end, &system, &user);
  const auto hundredNanoseconds = [](FILETIME time) { return time.dwHighDateTime * 4294967296.0 + time.dwLowDateTime; };
  return (hundredNanoseconds(system) + hundredNanoseconds(user)) / 1e4;
#else
  return std::clock() * 1e3 / CLOCKS_PER_SEC;
#endif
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
         ",\"logprob\":" + number(words ? logprob / words : 0) + ",\"words\":" + std::to_string(words) + "}";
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

/** Whether letters of another script begin a token; Latin ones occur in every language. */
static bool isForeign(const unsigned char *text, bool isKorean, bool isAsian) {
  for (; *text; text++) {
    const unsigned char first = text[0], second = text[1];
    // From Greek to Arabic, and what Indians and Thais write.
    if ((first >= 0xcd && first <= 0xdf) || first == 0xe0) return true;
    const bool isHan = first >= 0xe4 && first <= 0xe9;
    const bool isKana = first == 0xe3 && second >= 0x81 && second <= 0x83;
    const bool isHangul = first >= 0xea && first <= 0xed;
    if (isKorean ? isHan || isKana : isHangul || (!isAsian && (isHan || isKana))) return true;
  }
  return false;
}

/** Whisper's tokens that can't be meant in a language. */
static std::vector<whisper_token> foreignTokens(whisper_context *model, const std::string &language) {
  static const std::set<std::string> latin = {"en", "de", "es", "fr", "it", "pt", "nl", "vi", "id", "pl", "tr", "sv"};
  const bool isKorean = language == "ko", isAsian = language == "ja" || language == "zh";
  std::vector<whisper_token> foreign;
  if (!isKorean && !isAsian && !latin.count(language)) return foreign;
  for (whisper_token token = 0; token < whisper_token_eot(model); token++) {
    const auto text = reinterpret_cast<const unsigned char *>(whisper_token_to_str(model, token));
    if (isForeign(text, isKorean, isAsian)) foreign.push_back(token);
  }
  return foreign;
}

static whisper_full_params optionsFor(whisper_context *model, Job &job) {
  // The likeliest word may lead to an unlikely sentence. More than two texts take longer, and are hardly better.
  auto options = whisper_full_default_params(WHISPER_SAMPLING_BEAM_SEARCH);
  options.beam_search.beam_size = 2;
  // Sound that fits no words is tried twice more, each time as so many texts. More take minutes on a busy computer.
  options.greedy.best_of = 2;
  options.temperature_inc = 0.4f;
  options.n_threads = job.threads;
  options.audio_ctx = job.context;
  options.language = job.language.c_str();
  // The words that are likely to occur hold for all of a long recording; what was just said misleads it.
  options.initial_prompt = job.prompt.c_str();
  options.carry_initial_prompt = true;
  // Without room for them it answers how many there are, as a negative number.
  options.n_max_text_ctx = job.prompt.empty() ? 0 : 1 - whisper_tokenize(model, job.prompt.c_str(), nullptr, 0);
  options.print_progress = false;
  options.logits_filter_callback = [](whisper_context *, whisper_state *, const whisper_token_data *, int, float *logits,
                                      void *foreign) {
    for (const whisper_token token : *static_cast<std::vector<whisper_token> *>(foreign)) logits[token] = -INFINITY;
  };
  options.logits_filter_callback_user_data = &job.foreign;
  options.abort_callback = [](void *called) { return static_cast<Job *>(called)->isCalledOff.load(); };
  options.abort_callback_user_data = &job;
  return options;
}

/** How likely each language is at the start of a recording. */
static std::string findLanguage(whisper_context *model, Job &job) {
  // Whisper's own way listens to as much as for the job before this one. So it gets ready here, and stops.
  auto preparation = optionsFor(model, job);
  preparation.language = "en";
  preparation.encoder_begin_callback = [](whisper_context *, whisper_state *, void *) { return false; };
  whisper_full(model, preparation, job.sound.data(), job.sound.size());
  std::vector<float> likelihoods(whisper_lang_max_id() + 1);
  if (whisper_lang_auto_detect(model, 0, job.threads, likelihoods.data()) < 0) return FAILED;
  std::string languages;
  for (size_t id = 0; id < likelihoods.size(); id++)
    languages += (id ? "," : "") + quoted(whisper_lang_str(id)) + ":" + number(likelihoods[id]);
  return "{\"processorMs\":" + number(processorMs()) + ",\"languages\":{" + languages + "}}";
}

/** As many bytes as Whisper may make up for a noise; words that were said are rarely fewer and of several windows. */
static const size_t FEW_LETTERS = 100;

static std::string hear(whisper_context *model, Job &job) {
  if (job.language == "auto") return findLanguage(model, job);
  if (whisper_lang_id(job.language.c_str()) < 0) return FAILED;
  job.foreign = foreignTokens(model, job.language);
  auto options = optionsFor(model, job);
  int windows = 0;
  options.encoder_begin_callback = [](whisper_context *, whisper_state *, void *count) {
    ++*static_cast<int *>(count);
    return true;
  };
  options.encoder_begin_callback_user_data = &windows;
  if (whisper_full(model, options, job.sound.data(), job.sound.size()) != 0) return FAILED;

  std::string segments;
  const int count = whisper_full_n_segments(model);
  size_t letters = 0;
  for (int index = 0; index < count; index++) {
    segments += (index ? "," : "") + segment(model, index);
    letters += strlen(whisper_full_get_segment_text(model, index));
  }
  // The figure that Whisper gives for each segment is taken at a place where its models were never taught it.
  const whisper_token start = whisper_token_sot(model);
  const bool isShort = job.sound.size() <= 30 * WHISPER_SAMPLE_RATE && letters < FEW_LETTERS;
  // What was encoded last may be the silence behind the words.
  const bool isStart = windows == 1 || (isShort && whisper_encode(model, 0, job.threads) == 0);
  const bool hasFigure = count && isStart && whisper_decode(model, &start, 1, 0, job.threads) == 0;
  return "{\"processorMs\":" + number(processorMs()) + ",\"noSpeech\":" + number(hasFigure ? likelihood(model, whisper_token_nosp(model)) : NAN) +
         ",\"segments\":[" + segments + "]}";
}

int main() {
#ifdef _WIN32
  _setmode(_fileno(stdin), _O_BINARY);
#endif
  ggml_backend_load_all();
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
