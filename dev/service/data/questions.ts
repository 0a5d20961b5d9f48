/** What the service asks a person, in English and Russian; other languages get the English words. */
type Wording = { en: string; ru: string };

/**
 * The test looks at the beginning of the code, so 'ru' and 'ru-RU' both give the Russian words. It
 * is case-sensitive: 'RU' gives the English ones, as does 'de'.
 */
export const worded = (text: Wording, language: string) => (language.startsWith('ru') ? text.ru : text.en);

/**
 * The literal types survive because of `as const`, and Axis is built from them. A name added here
 * widens Axis at once, but the compiler does not ask for a matching card in QUIZ; that has to be
 * added by hand.
 */
export const AXES = ['directness', 'warmth', 'formality', 'humor', 'verbosity'] as const;
export type Axis = (typeof AXES)[number];

/**
 * A choice between two answers, each of which carries its own value for the axis. The position
 * says nothing about the size: for directness `a` is the high answer (5 against 2), for verbosity
 * it is the low one (1 against 5). Read the value, not the letter.
 */
interface QuizCard {
  axis: Axis;
  question: Wording;
  /**
   * The values in QUIZ lie between 1 and 5, the range that isScale in input.ts accepts.
   */
  a: { label: Wording; value: number };
  b: { label: Wording; value: number };
}

/**
 * One card for each axis, in the order of AXES. Choosing `a` throughout gives directness 5, warmth
 * 5, formality 5, humor 4 and verbosity 1; choosing `b` gives 2, 2, 2, 1 and 5. Swapping two
 * labels without their values would turn the meaning of a card round.
 */
export const QUIZ: QuizCard[] = [
  {
    axis: 'directness',
    question: { en: 'You have to say no. How do you write it?', ru: 'Нужно отказать. Как вы напишете?' },
    a: { label: { en: 'No, that won’t work for me.', ru: 'Нет, мне это не подходит.' }, value: 5 },
    b: { label: { en: 'I’m afraid it may be difficult…', ru: 'Боюсь, это может быть непросто…' }, value: 2 },
  },
  {
    axis: 'warmth',
    question: { en: 'A colleague helped you out.', ru: 'Коллега вас выручил.' },
    a: { label: { en: 'Thank you so much, you saved my day!', ru: 'Спасибо огромное, ты меня спас!' }, value: 5 },
    b: { label: { en: 'Thanks, noted.', ru: 'Спасибо, принято.' }, value: 2 },
  },
  {
    axis: 'formality',
    question: { en: 'How do you open a letter to a client?', ru: 'Как вы начинаете письмо клиенту?' },
    a: { label: { en: 'Dear Ms Brown,', ru: 'Уважаемая госпожа Браун!' }, value: 5 },
    b: { label: { en: 'Hi Anna,', ru: 'Анна, привет!' }, value: 2 },
  },
  {
    axis: 'humor',
    question: { en: 'The meeting was moved for the third time.', ru: 'Встречу перенесли в третий раз.' },
    a: { label: { en: 'Third time lucky, they say.', ru: 'Бог любит троицу.' }, value: 4 },
    b: { label: { en: 'Please confirm the new time.', ru: 'Подтвердите, пожалуйста, новое время.' }, value: 1 },
  },
  {
    axis: 'verbosity',
    question: { en: 'Somebody asks how the project goes.', ru: 'Спрашивают, как идёт проект.' },
    a: { label: { en: 'On track.', ru: 'По плану.' }, value: 1 },
    b: { label: { en: 'Let me tell you in order…', ru: 'Расскажу по порядку…' }, value: 5 },
  },
];

/**
 * These strings are the keys of DOMAIN_NAMES and the links from each facet to its domain, so
 * renaming one means changing it in both places; the compiler points them out.
 */
export const DOMAINS = ['extraversion', 'agreeableness', 'conscientiousness', 'stability', 'openness'] as const;
export type Domain = (typeof DOMAINS)[number];

/**
 * The Record type demands a name for each domain, so a new entry in DOMAINS does not compile until
 * it has its words here. FACETS has no such check.
 */
export const DOMAIN_NAMES: Record<Domain, Wording> = {
  extraversion: { en: 'Extraversion', ru: 'Экстраверсия' },
  agreeableness: { en: 'Agreeableness', ru: 'Доброжелательность' },
  conscientiousness: { en: 'Conscientiousness', ru: 'Добросовестность' },
  stability: { en: 'Emotional stability', ru: 'Эмоциональная устойчивость' },
  openness: { en: 'Openness', ru: 'Открытость новому' },
};

/**
 * Facets form a flat list and name their domain, instead of being nested under it.
 */
interface Facet {
  domain: Domain;
  /**
   * Identifies the facet whatever the language, and is unique across the whole list, not just
   * within a domain. It cannot be derived from the English name: 'evenness' is called "Even
   * temper" and 'novelty' "Taste for the new".
   */
  key: string;
  name: Wording;
  /** The first statement speaks for the facet, the second against it. */
  statements: [Wording, Wording];
}

export const FACETS: Facet[] = [
  {
    domain: 'extraversion',
    key: 'sociability',
    name: { en: 'Sociability', ru: 'Общительность' },
    statements: [
      { en: 'I start conversations with people I don’t know.', ru: 'Я сам заговариваю с незнакомыми людьми.' },
      { en: 'After a party I need a day alone.', ru: 'После вечеринки мне нужен день в одиночестве.' },
    ],
  },
  {
    domain: 'extraversion',
    key: 'assertiveness',
    name: { en: 'Assertiveness', ru: 'Напористость' },
    statements: [
      { en: 'In a group I tend to take the lead.', ru: 'В компании я обычно беру дело в свои руки.' },
      { en: 'I wait for others to speak first.', ru: 'Я жду, пока первыми выскажутся другие.' },
    ],
  },
  {
    domain: 'agreeableness',
    key: 'compassion',
    name: { en: 'Compassion', ru: 'Сочувствие' },
    statements: [
      { en: 'I notice when somebody is upset.', ru: 'Я замечаю, когда кто-то расстроен.' },
      { en: 'Other people’s troubles leave me cold.', ru: 'Чужие беды меня мало трогают.' },
    ],
  },
  {
    domain: 'agreeableness',
    key: 'trust',
    name: { en: 'Trust', ru: 'Доверие' },
    statements: [
      { en: 'I assume that people mean well.', ru: 'Я исхожу из того, что люди желают добра.' },
      { en: 'I look for the catch in every offer.', ru: 'В каждом предложении я ищу подвох.' },
    ],
  },
  {
    domain: 'conscientiousness',
    key: 'order',
    name: { en: 'Order', ru: 'Порядок' },
    statements: [
      { en: 'My things have their places.', ru: 'У моих вещей есть свои места.' },
      { en: 'I leave my things lying around.', ru: 'Я оставляю вещи где попало.' },
    ],
  },
  {
    domain: 'conscientiousness',
    key: 'persistence',
    name: { en: 'Persistence', ru: 'Упорство' },
    statements: [
      { en: 'What I begin, I finish.', ru: 'Что начал, я довожу до конца.' },
      { en: 'I put off what bores me.', ru: 'Скучные дела я откладываю.' },
    ],
  },
  {
    domain: 'stability',
    key: 'calm',
    name: { en: 'Calm', ru: 'Спокойствие' },
    statements: [
      { en: 'I stay calm when plans fall apart.', ru: 'Я спокоен, когда рушатся планы.' },
      { en: 'I worry about things that may never happen.', ru: 'Я тревожусь о том, чего может и не быть.' },
    ],
  },
  {
    domain: 'stability',
    key: 'evenness',
    name: { en: 'Even temper', ru: 'Ровный нрав' },
    statements: [
      { en: 'My mood hardly changes during a day.', ru: 'Моё настроение почти не меняется за день.' },
      { en: 'Small things can spoil my day.', ru: 'Мелочь может испортить мне день.' },
    ],
  },
  {
    domain: 'openness',
    key: 'curiosity',
    name: { en: 'Curiosity', ru: 'Любознательность' },
    statements: [
      { en: 'I like to find out how things work.', ru: 'Мне нравится выяснять, как всё устроено.' },
      { en: 'Abstract talk tires me.', ru: 'Отвлечённые разговоры меня утомляют.' },
    ],
  },
  {
    domain: 'openness',
    key: 'novelty',
    name: { en: 'Taste for the new', ru: 'Тяга к новому' },
    statements: [
      { en: 'I order a dish that I have never tried.', ru: 'Я заказываю блюдо, которого ещё не пробовал.' },
      { en: 'I prefer what I already know.', ru: 'Я предпочитаю то, что уже знаю.' },
    ],
  },
];
